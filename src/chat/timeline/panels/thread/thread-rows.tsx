import { useContext, type ReactNode } from 'react';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { ConversationList } from '../../../conversation/conversation-column.tsx';
import { SCROLL_ANCHOR } from '../../dom-attributes.ts';
import { Line, RULES } from '../../list/dividers/dividers.tsx';
import { isTombstoneRow } from '../../list/threads/tombstone.ts';
import { planThreadRows, type ThreadContent } from './plan-thread-rows.ts';
import { ThreadMessage, type ThreadMessageProps } from './thread-message.tsx';

const MESSAGES = messageDescriptorMap({
  noReplies: { id: 'threadPanel.noReplies', defaultMessage: 'No replies yet' },
  noComments: { id: 'threadPanel.noComments', defaultMessage: 'No comments yet' },
  replyCount: { id: 'threadPanel.replyCount', defaultMessage: '{count, plural, one {# reply} other {# replies}}' },
  commentCount: {
    id: 'threadPanel.commentCount',
    defaultMessage: '{count, plural, one {# comment} other {# comments}}',
  },
  rootUnavailable: {
    id: 'threadPanel.rootUnavailable',
    defaultMessage: 'Original message not loaded. It may be older than the channel window.',
  },
  rootBlocked: {
    id: 'threadPanel.rootBlocked',
    defaultMessage: 'You blocked the person who started this thread.',
  },
});

export interface ThreadRowsProps extends ThreadContent {
  /** The root message is a post with this title, and has comments instead of replies. */
  readonly rootTitle?: string | undefined;
  readonly rootHeader?: ReactNode;
  readonly rootReadOnly?: boolean | undefined;
  readonly isLoading: boolean;
  readonly messageProps: ConversationList['messageProps'];
}

export function ThreadRows(props: ThreadRowsProps) {
  const { root, rootTitle, replies, isLoading, nestedReplies } = props;
  const { formatMessage } = useAppIntl();
  const messageProps = (message: TimelineMessage) => ({
    ...props.messageProps(message),
    ...(!nestedReplies && { onReply: undefined }),
  });
  const count = replies.length;
  const [none, some] = rootTitle
    ? [MESSAGES.noComments, MESSAGES.commentCount]
    : [MESSAGES.noReplies, MESSAGES.replyCount];
  return (
    <>
      {props.rootHeader}
      <div {...{ [SCROLL_ANCHOR]: `root:${root.id}` }} className="flow-root">
        <ThreadRoot
          {...messageProps(root)}
          {...(props.rootReadOnly && { onEdit: undefined, onDelete: undefined })}
          {...(rootTitle && { heading: <h3 className="text-lg font-semibold wrap-anywhere">{rootTitle}</h3> })}
        />
      </div>
      {isLoading ? (
        <Spinner className="mx-auto my-6 size-5" />
      ) : (
        <Line className={RULES}>{formatMessage(count > 0 ? some : none, { count })}</Line>
      )}
      {!isLoading &&
        planThreadRows(props).map((row) => {
          if ('insert' in row) return <div key={`insert:${row.insert.key}`}>{row.insert.node}</div>;
          const { reply, ...place } = row;
          return (
            <div key={reply.renderKey ?? reply.id} {...{ [SCROLL_ANCHOR]: `reply:${reply.id}` }} className="flow-root">
              <ThreadMessage {...messageProps(reply)} {...place} />
            </div>
          );
        })}
    </>
  );
}

function ThreadRoot(props: ThreadMessageProps) {
  const { formatMessage } = useAppIntl();
  const { mutedPubkeys, ready } = useContext(MuteListContext);
  const { event } = props;
  const isBlocked = ready && mutedPubkeys.has(event.pubkey);
  if (!isBlocked && !isTombstoneRow(event)) return <ThreadMessage {...props} />;
  return (
    <p className="mx-4 mt-4 text-sm text-muted-foreground">
      {formatMessage(isBlocked ? MESSAGES.rootBlocked : MESSAGES.rootUnavailable)}
    </p>
  );
}
