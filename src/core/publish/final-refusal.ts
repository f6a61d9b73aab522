import { refusalKind } from '../relay/relay-rejection-text.ts';

/** Whether the relay would refuse the event again. */
export const isFinalRefusal = (error: unknown): boolean =>
  ['final', 'size', 'obsolete'].includes(refusalKind(error) ?? '');

export const isObsoleteFor = (error: unknown): boolean => refusalKind(error) === 'obsolete';

/** Whether the relay hasn't judged the event yet. */
export const isBusy = (error: unknown): boolean => ['busy', 'login'].includes(refusalKind(error) ?? '');

/** Why each of the relays didn't accept an event. */
export function relayErrorsIn(failure: unknown): readonly unknown[] {
  const cause = failure instanceof Error && failure.cause instanceof AggregateError ? failure.cause : failure;
  return cause instanceof AggregateError ? cause.errors : [cause];
}
