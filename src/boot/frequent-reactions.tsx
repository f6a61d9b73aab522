import { FrequentReactionsSync } from '#src/accounts/settings/sync/frequent-reactions-sync.tsx';
import {
  getFrequentReactions,
  mergeFrequentReactions,
  onFrequentReactionCounted,
} from '#src/personal/reactions/frequent-reactions.ts';

const LIST = { get: getFrequentReactions, merge: mergeFrequentReactions, onCounted: onFrequentReactionCounted };

/** Synchronises frequently used reactions between the account's devices. */
export const FrequentReactions = () => <FrequentReactionsSync list={LIST} />;
