import type { Pubkey } from '#src/core/contracts/ids.ts';
import { parseAuthorityTag } from '../authority.ts';
import type { EditionAuthority, PlainRumor } from '../types.ts';
import { MAX_AHEAD_MS, targetOf } from './admitted-rumors.ts';

/**
 * When to date a new kick, time-out or nickname, so that it comes after the last one that counts although clocks differ,
 * and is still not too far ahead to count itself.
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

/** The same for a kick. `joins`: the member's own, which could otherwise be dated ahead and outlast it. */
export const nextKickMs = (joins: readonly PlainRumor[], nowMs: number): number =>
  msAfter(
    joins.filter(({ ms }) => ms <= nowMs + MAX_AHEAD_MS),
    nowMs,
  );

function msAfter(earlier: readonly PlainRumor[], nowMs: number): number {
  const lastMs = earlier.reduce((last, { ms }) => Math.max(last, ms), 0);
  return Math.max(nowMs, Math.min(lastMs + 1, nowMs + MAX_AHEAD_MS));
}
