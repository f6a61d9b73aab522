import type { RefObject } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DeferredRow } from '#src/shell/ui/parts/deferred-row.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { commentRootEventId, replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { DateDivider } from '#src/chat/timeline/list/dividers/dividers.tsx';
import { useCommunityPage } from '../community-page.ts';
import { useChannelReplyParents } from '../channel/use-channel-reply-parents.ts';
import { AggregateMessage, ChannelHeading } from './aggregate-message.tsx';
import { channelIdOf, type FeedRow } from './plan-feed-rows.ts';

const UNREAD = { id: 'serverRail.unreadMessages', defaultMessage: 'Unread messages' };

/** Outside its conversation, a reply in a thread needs the thread's first message as context. */
const answeredIdOf = (message: TimelineMessage): string | undefined =>
  replyParentIdOf(message) ?? commentRootEventId(message);

/** Enough to fill a screen. They are rendered immediately. */
const FIRST_ROWS = 20;
/** Estimated height of a row with one line. */
const ROW_PX = 58;

export interface FeedListProps {
  readonly rows: readonly FeedRow[];
  /** The scroll container. If set, distant rows are only rendered when they get near. */
  readonly scroller?: RefObject<HTMLElement | null>;
  /** The search terms to highlight. */
  readonly highlight?: string;
  /** Channels whose headings are marked as unread. */
  readonly unread?: ReadonlySet<string>;
  /** Called before a message is opened. */
  readonly onFollow?: (message: TimelineMessage) => void;
}

/** Messages from many channels, with the messages that they reply to. Each links to its position in its channel. */
export function FeedList({ highlight, onFollow, rows, scroller, unread }: FeedListProps) {
  const { formatMessage } = useAppIntl();
  const { channels, community, openMessage } = useCommunityPage();
  const messages = rows.map(({ message }) => message);
  const known = new Map(messages.map((message) => [message.id, message]));
  const older = useChannelReplyParents(community, channels, messages, known, answeredIdOf);
  return rows.map(({ channelId, message, startsChannel, startsDay }, at) => {
    const heading = channels.find(({ idHex }) => idHex === channelId);
    // Opens the channel in which it was written, where it is always found, even if staff have moved it.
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
        {startsChannel && (
          <ChannelHeading
            channel={heading}
            mark={heading && unread?.has(heading.idHex) && <UnreadDot label={formatMessage(UNREAD)} />}
          />
        )}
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
