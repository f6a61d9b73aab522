// Reactions withdrawn by their authors. Remembered independently of the loaded rows, because a reaction can be loaded
// without its deletion.
import { BoundedSet } from '#src/core/bounded-set.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

/** Reaction id and author of the withdrawal, because only the reaction's own author can withdraw it. */
const retractions = new BoundedSet<string>(8_192);

export function rememberRetraction(reactionId: string, deleter: string): void {
  if (retractions.size === 0) registerExitReset('retracted reactions', () => retractions.clear());
  retractions.add(`${reactionId}:${deleter}`);
}

/** Call this if withdrawing the reaction failed. */
export const forgetRetraction = (reactionId: string, deleter: string): void =>
  void retractions.delete(`${reactionId}:${deleter}`);

export const isRetracted = (reactionId: EventId, author: Pubkey): boolean => retractions.has(`${reactionId}:${author}`);
