import { FrequentReactionsSync } from '#src/accounts/settings/sync/frequent-reactions-sync.tsx';
import {
  getFrequentReactions,
  mergeFrequentReactions,
  onFrequentReactionCounted,
} from '#src/personal/reactions/frequent-reactions.ts';

const LIST = { get: getFrequentReactions, merge: mergeFrequentReactions, onCounted: onFrequentReactionCounted };

/** Whoever reacts finds the emoji here that they use on their other devices. */
export const FrequentReactions = () => <FrequentReactionsSync list={LIST} />;
