// Reactions that their authors took back. Remembered beyond the rows at hand, since a reaction can be loaded without
// its deletion.
import { BoundedSet } from '#src/core/bounded-set.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

/** A reaction's id and who took it back: others can't, so their word must not stand in the author's place. */
const retractions = new BoundedSet<string>(8_192);

export function rememberRetraction(reactionId: string, deleter: string): void {
  if (retractions.size === 0) registerExitReset('retracted reactions', () => retractions.clear());
  retractions.add(`${reactionId}:${deleter}`);
}

const MYSELF = 'me';

/** For an own reaction that was just taken back, so that its pill goes before the deletion has arrived. */
export const rememberRetractedReaction = (reactionId: string): void => rememberRetraction(reactionId, MYSELF);

/** For one that could not be taken back after all. */
export const forgetRetractedReaction = (reactionId: string): void => void retractions.delete(`${reactionId}:${MYSELF}`);

export const isRetracted = (reactionId: string, author: string): boolean =>
  retractions.has(`${reactionId}:${author}`) || retractions.has(`${reactionId}:${MYSELF}`);
