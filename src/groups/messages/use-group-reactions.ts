import { useState } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { DELETION_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { OneAtATime } from '#src/core/one-at-a-time.ts';
import { translate } from '#src/i18n/translate.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReactionPills } from '#src/chat/conversation/use-reaction-pills.ts';
import {
  isValidReactionContent,
  normalizeReactionContent,
  reactionEmojiTags,
} from '#src/chat/timeline/fold/reactions/reaction-content.ts';
import { REACTION_TEXTS } from '#src/chat/timeline/fold/reactions/reaction-texts.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { ReactionIntent, TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useWriteInRoom } from './edit-messages.ts';
import { foldGroupMessages } from './fold-group-messages.ts';
import { groupMessagesKey } from './message-keys.ts';
import { GROUP_ROOM } from './room-kinds.ts';
import { useGroupFold } from './use-group-fold.ts';
import { useRelatedEvents } from './use-room-events.ts';

const NONE: readonly TimelineMessage[] = [];
const REACTION_KINDS = [REACTION_KIND];
const REACTIONS_OF_EACH = 20;

interface ReactionOptions {
  readonly messagesKey?: readonly unknown[];
  /** Kinds of other events that refer to messages and are loaded as well. */
  readonly otherKinds?: readonly number[];
}

/** The reactions to messages of a group. Each result keeps its identity until something in it changes. */
export function useGroupReactions(
  relayUrl: RelayUrl,
  groupId: string,
  ids: readonly string[],
  { messagesKey = groupMessagesKey(relayUrl, groupId), otherKinds = [] }: ReactionOptions = {},
): { readonly reactionsFor: NonNullable<TimelineTransport['reactionsFor']> } {
  const viewer = useCurrentUser().user?.pubkey;
  const write = useWriteInRoom(relayUrl, groupId);
  const events = useRelatedEvents({
    relayUrl,
    groupId,
    messagesKey,
    ids,
    filtersFor: (targets) => [
      {
        kinds: [...REACTION_KINDS, ...otherKinds],
        '#e': targets,
        '#h': [groupId],
        limit: REACTIONS_OF_EACH * targets.length,
      },
      // Without `#h`, because authors can delete their events without naming the group.
      { kinds: [DELETION_KIND], '#e': targets, limit: REACTIONS_OF_EACH * targets.length },
    ],
  });
  const { currentIdOf } = useGroupFold(relayUrl, groupId, events, GROUP_ROOM.messages);
  const targetOf = ({ tags }: TimelineMessage) => currentIdOf(tagValue(tags, 'e') ?? '');
  const reactions = foldGroupMessages(events, REACTION_KINDS).messages.filter(({ content }) =>
    isValidReactionContent(content),
  );
  const byTarget = groupBy(reactions, targetOf);

  const withdraw = async (targetId: string, reactionId: string) => {
    const own = (byTarget.get(targetId) ?? []).filter(({ pubkey }) => pubkey === viewer);
    const taken = keyOf(own.find(({ id }) => id === reactionId));
    // Another device may have sent the same reaction, which would then still be shown.
    const ids = own.filter((reaction) => keyOf(reaction) === taken).map(({ id }) => id);
    const tags = [...new Set([reactionId, ...ids])].map((id) => ['e', id]);
    await write({ kind: DELETION_KIND, tags: [...tags, ['k', String(REACTION_KIND)], ['h', groupId]] });
  };
  const add = async (targetId: string, { content, emojiUrl }: ReactionIntent) => {
    const message = events.find(({ id }) => id === targetId);
    if (!message) return;
    const tags = [
      ['e', message.id],
      ['p', message.pubkey],
      ['k', String(message.kind)],
      ['h', groupId],
    ];
    await write({ kind: REACTION_KIND, content, tags: [...tags, ...reactionEmojiTags(content, emojiUrl)] });
  };
  const [tasks] = useState(() => new OneAtATime());
  const react = async (id: string, choice: ReactionIntent) => {
    const { mineEventId } = choice;
    try {
      await (mineEventId ? withdraw(id, mineEventId) : add(id, choice));
    } catch (error) {
      toastFailure(translate(mineEventId ? REACTION_TEXTS.notRemoved : REACTION_TEXTS.notSent), error);
    }
  };
  const reactionsFor = useReactionPills(
    (id) => byTarget.get(id) ?? NONE,
    (id, choice) => void tasks.run(`${id} ${choice.content}`, () => react(id, choice)),
  );
  return { reactionsFor };
}

const keyOf = (reaction: TimelineMessage | undefined): string | undefined =>
  reaction && normalizeReactionContent(reaction.content);
