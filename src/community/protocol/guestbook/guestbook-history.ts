import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '../types.ts';
import { decodeGuestbookEntries } from './guestbook-entries.ts';
import type { GuestbookContext, GuestbookEntry, GuestbookHistory } from './types.ts';

/**
 * The order in which entries take effect. At the same time, a member's own entry comes after a snapshot's, and the
 * lower id comes last.
 */
export function compareEntries(a: GuestbookEntry, b: GuestbookEntry): number {
  if (a.ms !== b.ms) return a.ms - b.ms;
  if (a.fromSnapshot !== b.fromSnapshot) return a.fromSnapshot ? -1 : 1;
  if (a.rumorId === b.rumorId) return 0;
  return a.rumorId > b.rumorId ? -1 : 1;
}

export function guestbookHistory(rumors: readonly PlainRumor[], context: GuestbookContext): GuestbookHistory {
  const history = new Map<Pubkey, GuestbookEntry[]>();
  decodeGuestbookEntries(rumors, context, (entry) => {
    const entries = history.get(entry.pubkey);
    if (entries) entries.push(entry);
    else history.set(entry.pubkey, [entry]);
  });
  for (const entries of history.values()) entries.sort(compareEntries);
  return history;
}

export const isJoined = (history: GuestbookHistory, member: Pubkey): boolean =>
  history.get(member)?.at(-1)?.state === 'join';

/** Whether the member was known to be outside the community at that time. Before their first entry, members aren't. */
export function isOutAt(history: GuestbookHistory, member: Pubkey, ms: number): boolean {
  const entry = history.get(member)?.findLast((earlier) => earlier.ms <= ms);
  return entry !== undefined && entry.state !== 'join';
}

/** A period outside the community that includes a kick: between two joins, or since the last one. */
interface KickedPeriod {
  readonly startMs: number;
  /** When the member joined again; infinite if they haven't. */
  readonly endMs: number;
}

function kickedPeriods(history: GuestbookHistory, member: Pubkey): KickedPeriod[] {
  const periods: KickedPeriod[] = [];
  let startMs: number | undefined;
  let kicked = false;
  const close = (endMs: number) => {
    if (startMs !== undefined && kicked) periods.push({ startMs, endMs });
    startMs = undefined;
    kicked = false;
  };
  for (const { ms, state } of history.get(member) ?? []) {
    if (state === 'join') {
      close(ms);
      continue;
    }
    startMs ??= ms;
    kicked ||= state === 'kick';
  }
  close(Number.POSITIVE_INFINITY);
  return periods;
}

/** Whether the member was out because of a kick at any time after `sinceMs`, or still is. */
export const wasKickedSince = (history: GuestbookHistory, member: Pubkey, sinceMs: number): boolean =>
  kickedPeriods(history, member).some(({ endMs }) => endMs > sinceMs);

/** Like `wasKickedSince`, but only for periods that had begun by `atMs`. */
export const wasKickedAcross = (history: GuestbookHistory, member: Pubkey, sinceMs: number, atMs: number): boolean =>
  kickedPeriods(history, member).some(({ startMs, endMs }) => endMs > sinceMs && startMs <= atMs);

/** The first time from `sinceMs` on at which the member was out because of a kick. */
export function firstKickedOutAfter(history: GuestbookHistory, member: Pubkey, sinceMs: number): number | undefined {
  const first = kickedPeriods(history, member).find(({ endMs }) => endMs > sinceMs);
  return first && Math.max(first.startMs, sinceMs);
}
