// When messages disappear (NIP-40), and how conversations say how long theirs stay. Times are in unix seconds.
import { DELETION_KIND, TIMER_NOTICE_KIND } from '#src/core/nostr/kinds.ts';
import { tagNumber, type Tags } from '../tags.ts';

/** Whoever may set the timer could otherwise have everybody's messages expire on their way. */
const MIN_LIFETIME_SECS = 30;

/** They outlive the messages that they act on. */
const NEVER_EXPIRING_KINDS: ReadonlySet<number> = new Set([DELETION_KIND, TIMER_NOTICE_KIND]);

export const expirationOf = (tags: Tags): number | undefined => tagNumber(tags, 'expiration');

export const isExpired = (tags: Tags, nowSecs: number): boolean => (expirationOf(tags) ?? Infinity) <= nowSecs;

/** The new lifetime that a timer notice announces, in whole seconds; 0 for off. */
export function disappearTimerOf({ tags }: { readonly tags: Tags }): number | undefined {
  const seconds = tagNumber(tags, 'timer');
  if (seconds === undefined || seconds < 0) return undefined;
  return seconds < 1 ? 0 : Math.max(MIN_LIFETIME_SECS, Math.floor(seconds));
}

/** When a message written now is to disappear; nothing when it stays. */
export function expiresAtFor(kind: number, createdAtMs: number, lifetimeSecs: number): number | undefined {
  if (lifetimeSecs <= 0 || NEVER_EXPIRING_KINDS.has(kind)) return undefined;
  return Math.floor(createdAtMs / 1000) + Math.max(MIN_LIFETIME_SECS, lifetimeSecs);
}
