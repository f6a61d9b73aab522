import { translate } from '#src/i18n/translate.ts';
import { useReactionPills } from '#src/chat/conversation/use-reaction-pills.ts';
import { REACTION_TEXTS } from '#src/chat/timeline/fold/reactions/reaction-texts.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { PRIVATE_MESSAGE_KIND } from '../protocol/kinds.ts';
import type { Dm17Conversation } from '../types.ts';
import { dm17Message } from './display-messages.ts';

/** The reactions in a private conversation, and a function to add or remove one. */
export const useDmReactions = ({
  messages,
  react,
  reactionsByTarget,
  removeReaction,
}: Pick<Dm17Conversation, 'messages' | 'react' | 'reactionsByTarget' | 'removeReaction'>) =>
  useReactionPills(
    (id) => (reactionsByTarget.get(id) ?? []).map(dm17Message),
    (id, { content, emojiUrl, mineEventId }) => {
      const kind = messages.find(({ rumorId }) => rumorId === id)?.kind ?? PRIVATE_MESSAGE_KIND;
      const change = mineEventId ? removeReaction(mineEventId) : react(id, kind, content, emojiUrl);
      change.catch((error) =>
        toastFailure(translate(mineEventId ? REACTION_TEXTS.notRemoved : REACTION_TEXTS.notSent), error),
      );
    },
  );
