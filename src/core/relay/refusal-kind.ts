/**
 * Why a relay has refused an event. Each relay words this differently, so the text is only judged here.
 *
 * - `busy`: it accepts the event later.
 * - `login`: it accepts the event after a login.
 * - `members`: it refuses the account, not the event, and may still admit it.
 * - `size`: the event is too large.
 * - `date`: the timestamp is too old, or ahead of time.
 * - `obsolete`: it has a newer edition, or a deletion of the event.
 * - `final`: it would refuse the event again.
 * - `other`: it may still accept the event.
 */
export type RefusalKind = 'busy' | 'login' | 'members' | 'size' | 'date' | 'obsolete' | 'final' | 'other';

const DATE = /created_at|timestamp|too old|in the past/i;

/** The first match counts. */
const PATTERNS: readonly (readonly [RefusalKind, RegExp])[] = [
  ['obsolete', /^(?:replaced|deleted):|\bevent (?:(?:is|was|has|been|already) )*deleted\b/i],
  ['size', /too (?:large|big)|max(?:imum)? (?:\w+ )?size|size limit/i],
  ['final', /^(?:blocked|invalid|pow|mute|duplicate):/i],
  ['login', /^auth-required:/i],
  ['members', /^restricted:/i],
  ['busy', /^rate-limited:|busy/i],
  ['date', DATE],
];

export const refusalKindOf = (reason: string): RefusalKind =>
  PATTERNS.find(([, pattern]) => pattern.test(reason))?.[0] ?? 'other';

/** Whether the event may be accepted with another timestamp. Relays say "invalid:" for many reasons, so it is a guess. */
export const isDateReason = (reason: string): boolean => /^invalid:/i.test(reason) || DATE.test(reason);
