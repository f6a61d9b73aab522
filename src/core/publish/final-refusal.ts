import { reasonOf } from '../reason-of.ts';
import { isSizeRefusal } from '../relay/size-refusal.ts';

const FINAL_REFUSAL = /^(?:blocked|invalid|pow|mute|duplicate|replaced|deleted):/i;
/** The relay has a newer edition, or a deletion of the event. */
const OBSOLETE = /^(?:replaced|deleted):/i;
/** The relay may accept the event later, or after a login. */
const BUSY = /^(?:rate-limited|auth-required):|busy/i;

/** Whether the relay would refuse the event again. */
export function isFinalRefusal(error: unknown): boolean {
  const reason = reasonOf(error);
  return FINAL_REFUSAL.test(reason) || isSizeRefusal(reason);
}

export const isObsoleteFor = (error: unknown): boolean => OBSOLETE.test(reasonOf(error));

/** Whether the relay hasn't judged the event yet. */
export const isBusy = (error: unknown): boolean => BUSY.test(reasonOf(error));

/** Whether the relay refuses the account, not the event. */
export const isMembersOnly = (error: unknown): boolean => /^restricted:/i.test(reasonOf(error));

/** Why each of the relays didn't accept an event. */
export function relayErrorsIn(failure: unknown): readonly unknown[] {
  const cause = failure instanceof Error && failure.cause instanceof AggregateError ? failure.cause : failure;
  return cause instanceof AggregateError ? cause.errors : [cause];
}

/** Whether none of the relays has said that it may accept the event later. */
export const areLasting = (refusals: readonly Error[]): boolean =>
  !refusals.some((refusal) => isBusy(refusal) || /^error:/i.test(refusal.message));
