import { useState } from 'react';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import { tallyReactions } from '#src/chat/timeline/fold/reactions/tally-reactions.ts';
import type {
  MessageReactions,
  ReactionIntent,
  ReactionTally,
  TimelineTransport,
} from '#src/chat/timeline/fold/types.ts';
import { StableResults } from '#src/core/stable-results.ts';
import { PRIVATE_MESSAGE_KIND } from '../protocol/kinds.ts';
import type { Dm17Conversation } from '../types.ts';
import { dm17Message } from './display-messages.ts';

/** What stands under each message. It stays the same object until something about it changes. */
export function useDmReactions({
  messages,
  react,
  reactionsByTarget,
  removeReaction,
}: Pick<Dm17Conversation, 'messages' | 'react' | 'reactionsByTarget' | 'removeReaction'>): NonNullable<
  TimelineTransport['reactionsFor']
> {
  const self = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useMuteList();
  const choose = useSteady((id: string, { content, emojiUrl, mineEventId }: ReactionIntent) => {
    const kind = messages.find(({ rumorId }) => rumorId === id)?.kind ?? PRIVATE_MESSAGE_KIND;
    const change = mineEventId ? removeReaction(mineEventId) : react(id, kind, content, emojiUrl);
    change.catch(() => {}); // Without a pill it was not sent.
  })!;
  const [known] = useState(
    () =>
      new StableResults<readonly ReactionTally[], MessageReactions>((id, tallies, before) => ({
        tallies,
        react: before?.react ?? ((choice) => choose(id, choice)),
      })),
  );
  return (id) => known.get(id, tallyReactions((reactionsByTarget.get(id) ?? []).map(dm17Message), self, mutedPubkeys));
}
