import type { Pubkey } from '#src/core/contracts/ids.ts';
import { parseAuthorityTag } from '../authority.ts';
import type { EditionAuthority, PlainRumor } from '../types.ts';
import { MAX_AHEAD_MS, targetOf } from './admitted-rumors.ts';

/**
 * The date for a new kick, time-out or nickname: after the last valid one even if clocks differ, but not so far in the
 * future that it would be ignored.
 */
export function nextGuestbookMs(
  rumors: readonly PlainRumor[],
  kind: number,
  member: Pubkey,
  isAuthorized: (author: Pubkey, authority: EditionAuthority | undefined) => boolean,
  nowMs: number,
): number {
  const earlier = rumors
    .filter((rumor) => rumor.kind === kind && targetOf(rumor) === member)
    .filter(({ author, tags }) => isAuthorized(author, parseAuthorityTag(tags)));
  return msAfter(earlier, nowMs);
}

/**
 * Like `nextGuestbookMs`, for a kick. `joins`: the member's own joins, which could otherwise outlast the kick if dated
 * in the future.
 */
export const nextKickMs = (joins: readonly PlainRumor[], nowMs: number): number =>
  msAfter(
    joins.filter(({ ms }) => ms <= nowMs + MAX_AHEAD_MS),
    nowMs,
  );

function msAfter(earlier: readonly PlainRumor[], nowMs: number): number {
  const lastMs = earlier.reduce((last, { ms }) => Math.max(last, ms), 0);
  return Math.max(nowMs, Math.min(lastMs + 1, nowMs + MAX_AHEAD_MS));
}
