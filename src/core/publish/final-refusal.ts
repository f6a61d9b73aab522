import { reasonOf } from '../reason-of.ts';
import { isSizeRefusal } from '../relay/size-refusal.ts';

const FINAL_REFUSAL = /^(?:blocked|invalid|pow|mute|duplicate|replaced|deleted):/i;

/** Whether the relay would refuse the event again. */
export function isFinalRefusal(error: unknown): boolean {
  const reason = reasonOf(error);
  return FINAL_REFUSAL.test(reason) || isSizeRefusal(reason);
}
