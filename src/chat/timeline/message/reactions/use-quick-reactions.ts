import { useContext } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useFrequentReactions } from '#src/personal/reactions/frequent-reactions.ts';
import { buildQuickReactions } from '#src/personal/reactions/quick-reactions.ts';
import type { ReactionIntent, ReactionTally } from '#src/chat/timeline/fold/types.ts';
import { useQuickReactionList } from './use-quick-reaction-list.ts';
import { useReactHandler } from './use-react-handler.ts';

/** The reactions to offer for a message: the user's own choice first, then the most frequently used. */
export function useQuickReactions(
  onReact: (choice: ReactionIntent) => void,
  tallies: readonly ReactionTally[],
  count = 3,
) {
  const { user } = useContext(CurrentUserContext);
  const frequent = useFrequentReactions(user?.pubkey);
  const { reactions } = useQuickReactionList();
  return {
    react: useReactHandler(onReact, tallies),
    slots: buildQuickReactions(frequent, reactions, count).map(({ key, url }) => ({
      key,
      url,
      isMine: tallies.some((tally) => tally.key === key && tally.mineEventId),
    })),
  };
}
