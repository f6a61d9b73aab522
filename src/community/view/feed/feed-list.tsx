import type { RefObject } from 'react';
import { DeferredRow } from '#src/shell/ui/parts/deferred-row.tsx';
import { commentRootEventId, replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { DateDivider } from '#src/chat/timeline/list/dividers/dividers.tsx';
import { useCommunityPage } from '../community-page.ts';
import { useChannelReplyParents } from '../channel/use-channel-reply-parents.ts';
import { AggregateMessage, ChannelHeading } from './aggregate-message.tsx';
import { channelIdOf, type FeedRow } from './plan-feed-rows.ts';

/** Away from its conversation, a message in a thread says little without the first one. */
const answeredIdOf = (message: TimelineMessage): string | undefined =>
  replyParentIdOf(message) ?? commentRootEventId(message);

/** They fill a screen, and are drawn with the list. */
const FIRST_ROWS = 20;
/** Of a message of one line. */
const ROW_PX = 58;

export interface FeedListProps {
  readonly rows: readonly FeedRow[];
  /** What scrolls: with it, rows far below are drawn when they come near. */
  readonly scroller?: RefObject<HTMLElement | null>;
  /** Words that were searched for. */
  readonly highlight?: string;
  /** Called before a message leads away. */
  readonly onFollow?: (message: TimelineMessage) => void;
}

/** Messages of many channels, with what they answer. Each leads to its place in its own. */
export function FeedList({ highlight, onFollow, rows, scroller }: FeedListProps) {
  const { channels, community, openMessage } = useCommunityPage();
  const messages = rows.map(({ message }) => message);
  const known = new Map(messages.map((message) => [message.id, message]));
  const older = useChannelReplyParents(community, channels, messages, known, answeredIdOf);
  return rows.map(({ channelId, message, startsChannel, startsDay }, at) => {
    const heading = channels.find(({ idHex }) => idHex === channelId);
    // Where it was written it is always found, whatever staff have put it under.
    const channel = channels.find(({ idHex }) => idHex === channelIdOf(message));
    const answeredId = answeredIdOf(message);
    const answered = answeredId ? (known.get(answeredId) ?? older.get(answeredId)) : undefined;
    return (
      <DeferredRow
        key={message.id}
        active={scroller !== undefined && at >= FIRST_ROWS}
        minHeight={ROW_PX}
        rootRef={scroller}
      >
        {startsDay && <DateDivider ts={message.created_at} />}
        {startsChannel && <ChannelHeading channel={heading} />}
        <AggregateMessage
          message={message}
          answeredId={answeredId}
          answered={answered}
          highlight={highlight}
          onJump={
            channel &&
            (() => {
              onFollow?.(message);
              openMessage(channel.idHex, message);
            })
          }
          onJumpToAnswered={channel && (() => openMessage(channel.idHex, answered ?? message))}
        />
      </DeferredRow>
    );
  });
}
