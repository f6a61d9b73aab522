// A channel is open either to everyone or only to holders of a writer key. Its writer log records which key was valid
// when: in the entries of its ledger, and in the periods of writer epochs that were removed from the ledger.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import {
  CALENDAR_RSVP_KIND,
  DELETION_KIND,
  ONCHAIN_ZAP_KIND,
  POLL_RESPONSE_KIND,
  REACTION_KIND,
  ZAP_RECEIPT_KIND,
} from '#src/core/nostr/kinds.ts';
import { VOICE_MODERATION_KIND, VOICE_PRESENCE_KIND } from '../kinds.ts';
import type { WriterLog, WriterLogEntry, WriterSpan, WriterSpell } from '../types.ts';

/** How far in the future an entry may be dated. */
export const MAX_AHEAD_MS = 3_600_000;
const FREE_KINDS: readonly number[] = [
  REACTION_KIND,
  POLL_RESPONSE_KIND,
  CALENDAR_RSVP_KIND,
  ZAP_RECEIPT_KIND,
  ONCHAIN_ZAP_KIND,
  DELETION_KIND,
  VOICE_PRESENCE_KIND,
  VOICE_MODERATION_KIND,
];

type WriterEntry = WriterLogEntry & { readonly spell: Extract<WriterSpell, { kind: 'writer' }> };

export const isWriterEntry = (entry: WriterLogEntry | undefined): entry is WriterEntry =>
  entry?.spell.kind === 'writer';
/** "writer" and "open" entries end the previous period. */
export const isBoundary = ({ spell }: WriterLogEntry): boolean => spell.kind === 'writer' || spell.kind === 'open';
const lastWriterEntry = ({ entries }: WriterLog): WriterEntry | undefined => {
  const last = entries.findLast(isBoundary);
  return isWriterEntry(last) ? last : undefined;
};

export const isLogInteger = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 && value < 2 ** 64;

export function emptyWriterLog(channelId: ChannelId): WriterLog {
  return { channel: channelId, entries: [], retired: [], extra: {} };
}

/** All writer epochs with their periods, oldest first. */
export function writerSpans({ entries, retired }: WriterLog): readonly WriterSpan[] {
  const boundaries = entries.filter(isBoundary);
  const inLedger = boundaries.flatMap((entry, index) =>
    isWriterEntry(entry) ? [spanOf(entry, boundaries[index + 1]?.at)] : [],
  );
  return [...retired, ...inLedger];
}

export function spanOf<End extends number | undefined>({ at, spell }: WriterEntry, to: End) {
  return { epoch: spell.epoch, pk: spell.pk, from: at, to, certifier: spell.certifier };
}

const spanOfEpoch = (log: WriterLog, epoch: number): WriterSpan | undefined =>
  writerSpans(log).find((span) => span.epoch === epoch);

/** Whether currently only holders of the writer key may post. */
export const hasActiveWriter = (log: WriterLog): boolean => lastWriterEntry(log) !== undefined;

export function currentWriter(log: WriterLog): { readonly epoch: number; readonly pk: Pubkey } | undefined {
  const spell = lastWriterEntry(log)?.spell;
  return spell && { epoch: spell.epoch, pk: spell.pk };
}

/** The period that is still running. */
export function currentWriterSpan(
  log: WriterLog,
): { readonly epoch: number; readonly pk: Pubkey; readonly from: number } | undefined {
  const entry = lastWriterEntry(log);
  return entry && { epoch: entry.spell.epoch, pk: entry.spell.pk, from: entry.at };
}

/** Who started the current writer epoch, when, and under which root epoch of the community. */
export function currentWriterNaming(
  log: WriterLog,
): { readonly root: number; readonly by: Pubkey; readonly at: number } | undefined {
  const entry = lastWriterEntry(log);
  return entry && { root: entry.spell.root, by: entry.spell.by, at: entry.at };
}

export const writerNamedBy = ({ entries }: WriterLog, epoch: number): Pubkey | undefined =>
  entries.filter(isWriterEntry).find(({ spell }) => spell.epoch === epoch)?.spell.by;

export const previousWriterEpoch = (log: WriterLog): number | undefined => writerSpans(log).at(-2)?.epoch;

export const writerEpochStart = (log: WriterLog, epoch: number): number | undefined => spanOfEpoch(log, epoch)?.from;

/** The key whose signature writers of the epoch must show, if there is one. */
export const certifierOf = (log: WriterLog, epoch: number): Pubkey | undefined => spanOfEpoch(log, epoch)?.certifier;

/** Whether everyone could post at that time. */
export function isOpenAt({ entries, retired }: WriterLog, ms: number): boolean {
  if (retired.some(({ from, to }) => from <= ms && ms < to)) return false;
  return !isWriterEntry(entries.findLast((entry) => isBoundary(entry) && entry.at <= ms));
}

/** Whether the epoch hadn't ended by then. Its start is ignored, because writers may have been slightly early. */
export const isWriterSpanActive = (log: WriterLog, epoch: number, ms: number): boolean =>
  writerSpans(log).some((span) => span.epoch === epoch && (span.to === undefined || span.to > ms));

/** Whether the writer had been stopped in that epoch by `atMs`. */
export function wasWriterStopped(log: WriterLog, epoch: number, writer: Pubkey, atMs: number): boolean {
  const { entries } = log;
  const stops = (entry: WriterLogEntry): boolean =>
    entry.spell.kind === 'stop' && entry.spell.writer === writer && stoppedFrom(entry) <= atMs;
  const untilBoundary = (start: number): readonly WriterLogEntry[] => {
    const end = entries.findIndex((entry, index) => index >= start && isBoundary(entry));
    return entries.slice(start, end < 0 ? undefined : end);
  };
  const named = entries.findIndex((entry) => isWriterEntry(entry) && entry.spell.epoch === epoch);
  if (named >= 0) return untilBoundary(named + 1).some(stops);
  const span = log.retired.find((retired) => retired.epoch === epoch);
  if (!span) return false;
  return untilBoundary(0).some((entry) => stops(entry) && span.from <= entry.at && entry.at <= span.to);
}

/** A stop can take effect earlier, from the time at which the writer should have stopped posting. */
function stoppedFrom({ at, extra }: WriterLogEntry): number {
  return isLogInteger(extra.from) && extra.from < at ? extra.from : at;
}

/** Reactions, votes, answers to events, zaps, deletions and call signals are sent under the channel's own key. */
export const needsWriterKey = (kind: number): boolean => !FREE_KINDS.includes(kind);
