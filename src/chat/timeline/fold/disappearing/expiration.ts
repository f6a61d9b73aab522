// When messages disappear (NIP-40), and how a conversation announces the lifetime of its messages. Times are in Unix
// seconds.
import { DELETION_KIND, TIMER_NOTICE_KIND } from '#src/core/nostr/kinds.ts';
import { tagNumber, type Tags } from '#src/core/nostr/tags.ts';

/** Without a minimum, whoever may set the timer could make all messages expire before they arrive. */
const MIN_LIFETIME_SECS = 30;

/** Deletions and timer notices must outlive the messages that they apply to. */
const NEVER_EXPIRING_KINDS: ReadonlySet<number> = new Set([DELETION_KIND, TIMER_NOTICE_KIND]);

export const expirationOf = (tags: Tags): number | undefined => tagNumber(tags, 'expiration');

export const isExpired = (tags: Tags, nowSecs: number): boolean => (expirationOf(tags) ?? Infinity) <= nowSecs;

/** The new lifetime that a timer notice announces, in whole seconds; 0 means off. */
export function disappearTimerOf({ tags }: { readonly tags: Tags }): number | undefined {
  const seconds = tagNumber(tags, 'timer');
  if (seconds === undefined || seconds < 0) return undefined;
  return seconds < 1 ? 0 : Math.max(MIN_LIFETIME_SECS, Math.floor(seconds));
}

/** When a message written now expires; `undefined` if it doesn't. */
export function expiresAtFor(kind: number, createdAtMs: number, lifetimeSecs: number): number | undefined {
  if (lifetimeSecs <= 0 || NEVER_EXPIRING_KINDS.has(kind)) return undefined;
  return Math.floor(createdAtMs / 1000) + Math.max(MIN_LIFETIME_SECS, lifetimeSecs);
}
