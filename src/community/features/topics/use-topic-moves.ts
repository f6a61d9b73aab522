import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { Community, CommunityChannel, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { foldOnce } from '#src/community/view/fold-once.ts';
import { publishAppData } from '../app-data/publish-app-data.ts';
import { useAppData } from '../app-data/use-app-data.ts';
import { hasMoveMessagesRight } from '../shared-place.ts';
import {
  foldTopicMoves,
  isChannelMessage,
  MAX_MOVED,
  messageChannelId,
  messageTopics,
  type MoveOperation,
  moveRulesOf,
  NO_MOVES,
  openTopicsOf,
  type TopicMoves,
} from './topic-moves.ts';
import { TOPIC_TEXTS } from './topic-messages.ts';

const TEXTS = messageDescriptorMap({
  denied: { id: 'topics.moveDenied', defaultMessage: "You don't have permission to move messages." },
  private: {
    id: 'topics.privateMove',
    defaultMessage:
      'Moving across private spaces requires a separate access-sharing operation. Choose community-readable topics.',
  },
  tooMany: { id: 'topics.moveBatch', defaultMessage: 'Move up to 100 messages at a time.' },
});

export interface TopicMoving {
  /** The same object for the whole page until a move changes. */
  readonly moves: TopicMoves;
  /** Whether the signed-in member may move messages. */
  readonly allowed: boolean;
  /** Whether messages can be moved from and to the channel. */
  readonly isOpenTopic: (channelId: string | undefined) => boolean;
  /** Rejects with a message for the user. Messages that were moved before the failure stay moved. */
  readonly move: (
    messages: readonly TimelineMessage[],
    destinations: readonly ChannelId[],
    operation: MoveOperation,
  ) => Promise<void>;
}

/** The messages that staff have moved to topics. */
export function useTopicMoves(community: Community | undefined, channels: readonly CommunityChannel[]): TopicMoving {
  const { nostr: pool } = useNostr();
  const { user } = useCurrentUser();
  const { data: control } = useControlState(community, false);
  const { entries } = useAppData(community, APP_DATA.topicMoves);
  const moves = community && control ? foldMoves(entries, community.idHex, channels, control) : NO_MOVES;
  const isOpenTopic = openTopicsOf(channels);
  const allowed =
    control !== undefined &&
    user !== undefined &&
    !control.banned.has(user.pubkey) &&
    hasMoveMessagesRight(control.roster, control.ownerHex, user.pubkey);

  return {
    moves,
    allowed,
    isOpenTopic,
    async move(messages, chosen, operation) {
      if (!community || !user || !allowed) throw new Error(translate(TEXTS.denied));
      const destinations = [...new Set(chosen)];
      const isMovable =
        destinations.every(isOpenTopic) && messages.every((message) => isOpenTopic(messageChannelId(message)));
      if (destinations.length === 0 || !isMovable) throw new Error(translate(TEXTS.private));
      if (messages.length > MAX_MOVED) throw new Error(translate(TEXTS.tooMany));
      for (const [source, group] of groupBy(messages.filter(isChannelMessage), messageChannelId)) {
        const entry = {
          source,
          destinations,
          op: operation,
          ids: group.map(({ id }) => id),
          ...(operation === 'add' && {
            bases: Object.fromEntries(group.map((one) => [one.id, messageTopics(one, moves)])),
          }),
        };
        const isOut = await publishAppData({ community, pool, user }, APP_DATA.topicMoves, entry);
        if (!isOut) throw new Error(translate(TOPIC_TEXTS.moveFailed));
      }
    },
  };
}

const foldMoves = foldOnce(
  (
    entries: readonly PlainRumor[],
    communityId: CommunityId,
    channels: readonly CommunityChannel[],
    control: ControlState,
  ): TopicMoves => foldTopicMoves(entries, moveRulesOf(communityId, channels, control)),
);
