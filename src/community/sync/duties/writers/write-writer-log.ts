// Writes the log of who could write in a restricted channel at which time. Each change adds one entry to the latest log
// known to this device.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { firstKickedOutAfter } from '#src/community/protocol/guestbook/guestbook-history.ts';
import { writersEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { channelWriterRule } from '#src/community/protocol/rules/channel-writer-rule.ts';
import type { Community, ControlState, StreamRumor, WriterLog, WriterSpell } from '#src/community/protocol/types.ts';
import {
  appendWriterEntry,
  isLedgerNotAhead,
  isRecentLedgerEntry,
} from '#src/community/protocol/writers/change-writer-log.ts';
import { serializeWriterLog } from '#src/community/protocol/writers/writer-log-content.ts';
import {
  currentWriter,
  emptyWriterLog,
  wasWriterStopped,
  writerEpochStart,
} from '#src/community/protocol/writers/writer-log.ts';
import { foldControlFromStore } from '../../control/fold-control.ts';
import { publishControlEdition } from '../../control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { nextEditionFields } from '../../control/next-edition.ts';
import { CHANNEL_MESSAGE_KINDS } from '../../store/channel-kinds.ts';
import { queryChannelPage } from '../../store/channel-queries.ts';
import { hasWriterPostSince } from '../../store/has-post-since.ts';
import type { DutyContext, DutyView } from '../types.ts';

const NEWEST_POSTS = 50;
/** Messages dated further ahead don't delay the log's next entry. */
const MAX_LEAD_MS = 600_000;

export const logText = (log: WriterLog | undefined): string => (log ? serializeWriterLog(log) : '');

/** The date for the next entry, after all existing messages, so that they stay valid under the entry before it. */
export async function nextEntryMs(
  { community, control, guestbook }: DutyView,
  channelId: ChannelId,
  nowMs: number,
): Promise<number> {
  const rows = await queryChannelPage(community.idHex, channelId, { limit: NEWEST_POSTS }).catch(() => []);
  const rule = channelWriterRule(control, channelId, community.id, guestbook.history);
  const standing = rows.filter((row) => CHANNEL_MESSAGE_KINDS.includes(row.kind) && (rule?.stands(row) ?? true));
  const newest = standing.reduce((latest, { ms }) => Math.max(latest, ms), 0);
  return newest > 0 && newest < nowMs + MAX_LEAD_MS ? Math.max(nowMs, newest + 1) : nowMs;
}

interface LedgerEntry {
  readonly spell: WriterSpell;
  readonly atMs: number;
  /** Lets a stop take effect earlier. */
  readonly fromMs?: number | undefined;
}

/** `undefined` if the entry doesn't fit the log or readers would reject it. */
export function buildWriterLedgerEdition(
  community: Community,
  state: ControlState,
  channelId: ChannelId,
  me: Pubkey,
  { atMs, fromMs, spell }: LedgerEntry,
  nowMs: number,
): StreamRumor | undefined {
  const log = appendWriterEntry(state.writers?.get(channelId) ?? emptyWriterLog(channelId), atMs, spell, fromMs);
  const last = log?.entries.at(-1);
  if (!log || !last) return undefined;
  const createdAtSecs = Math.floor(Math.max(nowMs, last.at) / 1000);
  if (!isRecentLedgerEntry(log, createdAtSecs, me) || !isLedgerNotAhead(log, nowMs)) return undefined;
  const entityId = writersEntityId(community.id, parseHex32(channelId));
  // If the log's head can't be read, this would start a new log.
  if (!state.writers?.has(channelId) && state.heads.has(bytesToHex(entityId))) return undefined;
  return buildControlEditionRumor({
    ...nextEditionFields(state, community.id, me, entityId),
    vsk: EDITION.writerLog,
    entityId,
    content: serializeWriterLog(log),
    createdAtSecs,
  });
}

/** Adds an entry, unless the log has changed since it was read. Resolves to whether it was added. */
export async function appendWriterSpell(
  { access: { pool, user }, now, refresh, signal }: DutyContext,
  channelId: ChannelId,
  spell: WriterSpell,
  fromMs?: number,
): Promise<boolean> {
  const view = now();
  if (!view) return false;
  const { community, control } = view;
  const time = nowMs();
  const atMs = await nextEntryMs(view, channelId, time);
  const isWritten = await runSerialByKey(community.idHex, async () => {
    const state = await foldControlFromStore(community).catch(() => control);
    const isSame = logText(state.writers?.get(channelId)) === logText(control.writers?.get(channelId));
    if (!isSame || signal.aborted) return false;
    const entry = { spell, atMs, fromMs };
    const edition = buildWriterLedgerEdition(community, state, channelId, user.pubkey, entry, time);
    if (!edition) return false;
    await publishControlEdition(pool, community, user.signer, edition);
    return true;
  });
  if (isWritten) await refresh();
  return isWritten;
}

export const canStop = (log: WriterLog, writer: Pubkey, nowMs: number): boolean => {
  const epoch = currentWriter(log)?.epoch;
  const isStopped = epoch !== undefined && wasWriterStopped(log, epoch, writer, nowMs);
  return !isStopped && appendWriterEntry(log, nowMs, { kind: 'stop', writer }) !== undefined;
};

/**
 * Call this before an epoch ends: members who were kicked during it but kept writing get a stop as of the kick.
 * Resolves to `false` if that failed.
 */
export async function stopOutdatedWriters(context: DutyContext, channelId: ChannelId): Promise<boolean> {
  for (;;) {
    const view = context.now();
    const log = view?.control.writers?.get(channelId);
    const epoch = log && currentWriter(log)?.epoch;
    if (!view || !log || epoch === undefined) return true;
    const { community, guestbook } = view;
    const outdated = await findOutdatedWriter(community, log, epoch, guestbook.history);
    if (!outdated || !canStop(log, outdated.writer, nowMs())) return true;
    const spell = { kind: 'stop', writer: outdated.writer } as const;
    if (!(await appendWriterSpell(context, channelId, spell, outdated.fromMs))) return false;
    if (logText(context.now()?.control.writers?.get(channelId)) === logText(log)) return false;
  }
}

async function findOutdatedWriter(
  { idHex }: Community,
  log: WriterLog,
  epoch: number,
  history: DutyView['guestbook']['history'],
): Promise<{ readonly writer: Pubkey; readonly fromMs: number } | undefined> {
  const startMs = writerEpochStart(log, epoch) ?? 0;
  for (const writer of history.keys()) {
    const fromMs = firstKickedOutAfter(history, writer, startMs);
    if (fromMs === undefined || wasWriterStopped(log, epoch, writer, fromMs)) continue;
    if (await hasWriterPostSince(idHex, log.channel, writer, fromMs).catch(() => false)) return { writer, fromMs };
  }
  return undefined;
}
