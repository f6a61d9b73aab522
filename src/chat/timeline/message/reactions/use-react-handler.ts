import { useContext } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { ReactionIntent, ReactionTally } from '#src/chat/timeline/fold/types.ts';
import { reactionIntent } from './reaction-intent.ts';

const loadFrequentReactions = lazyModule('page', () => import('#src/personal/reactions/frequent-reactions.ts'));

/**
 * Adds a reaction, or removes the user's own. Counts the use, so that frequent reactions come first; the picker counts
 * its picks itself.
 */
export function useReactHandler(onReact: (choice: ReactionIntent) => void, tallies: readonly ReactionTally[]) {
  const { user } = useContext(CurrentUserContext);
  return (key: string, url?: string, fromPicker = false): void => {
    const intent = reactionIntent(key, url, tallies);
    if (!intent.mineEventId && !fromPicker) void countUse(user?.pubkey, key, url);
    onReact(intent);
  };
}

async function countUse(...use: [pubkey: string | undefined, key: string, url?: string]): Promise<void> {
  const { countReactionUse } = await loadFrequentReactions();
  countReactionUse(...use);
}
