import { type ReactNode, useContext, useEffect, useEffectEvent, useRef, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import type { ChatPlace } from '../../../composer/types.ts';
import { EVENT_ID } from '../../dom-attributes.ts';
import { FloodNotice } from '../../list/dividers/flood-notice.tsx';
import { useMessagesToShow } from '../../list/hidden/use-messages-to-show.ts';
import { ConversationColumn } from '../../../conversation/conversation-column.tsx';
import type { ConversationProps, ConversationWriting } from '../../../conversation/types.ts';
import { ThreadHeader, type ThreadHeaderProps } from './thread-header.tsx';
import { ThreadList, type ThreadListProps } from './thread-list.tsx';

const MESSAGES = messageDescriptorMap({
  thread: { id: 'threadPanel.thread', defaultMessage: 'Thread' },
  post: { id: 'threadPanel.post', defaultMessage: 'Post' },
  placeholderReply: { id: 'threadPanel.placeholderReply', defaultMessage: 'Reply in thread…' },
  placeholderComment: { id: 'threadPanel.placeholderComment', defaultMessage: 'Add a comment…' },
  joinToReply: { id: 'threadPanel.joinToReply', defaultMessage: 'Join this channel to reply.' },
});

const NO_REPLIES: readonly TimelineMessage[] = [];

export interface ThreadPanelProps
  extends
    Pick<ConversationProps, 'messageActions' | 'messageExtras'>,
    Pick<
      ThreadListProps,
      'inserts' | 'nestedReplies' | 'onReadMessages' | 'rootHeader' | 'rootReadOnly' | 'rootTitle'
    > {
  /** The conversation that the thread belongs to. Until it is known, the user can't write. */
  readonly place: (ChatPlace & Pick<ConversationWriting, 'canSend'>) | undefined;
  readonly autoFocus?: boolean;
  readonly placeholder?: string | undefined;
  /** The thread's route, from which links to its messages are built. */
  readonly permalink?: AppRoute | undefined;
  /** The root message of the thread. */
  readonly root: TimelineMessage;
  /** The conversation's transport. */
  readonly transport: TimelineTransport;
  /** The user may reply and react. */
  readonly canWrite: boolean;
  /** False while the panel slides out. */
  readonly open?: boolean;
  readonly onClose: () => void;
  /** Also called on mount. */
  readonly onExpandChange?: ((expanded: boolean) => void) | undefined;
  readonly title?: string | undefined;
  /** The caller renders its own header. */
  readonly hideHeader?: boolean;
  /** Replaces the composer if the user can't write, and explains why. */
  readonly readOnlyNotice?: ReactNode;
  /** The message to which the composer replies initially. */
  readonly initialReply?: TimelineMessage | undefined;
}

/** A message with all its replies, and a composer. */
export function ThreadPanel({ onExpandChange, ...props }: ThreadPanelProps) {
  const { open = true, root } = props;
  const [expanded, setExpanded] = useState(false);
  const notify = useEffectEvent(() => onExpandChange?.(expanded));
  useEffect(() => notify(), [expanded]);
  const isClosing = useRef(false);
  const onClose = () => {
    props.onClose();
    isClosing.current = true;
    focusFirstRow(root.id);
  };
  // If the thread covered the conversation, its row can't take the focus until the thread has closed.
  useEffect(() => {
    if (!open && isClosing.current) focusFirstRow(root.id);
    isClosing.current = false;
  }, [open, root.id]);
  const isCovered = useContext(PaneCoveredContext);
  useAndroidBack(() => {
    onClose();
    return true;
  }, open && !isCovered);
  const key = `${root.id}:${props.initialReply?.id}`;
  return <Thread key={key} {...props} onClose={onClose} expanded={expanded} onExpand={setExpanded} />;
}

/** The first match is the row in the conversation. */
const focusFirstRow = (id: string): void =>
  document.querySelector<HTMLElement>(`[${EVENT_ID}="${id}"]`)?.focus({ preventScroll: true });

type ThreadProps = Omit<ThreadPanelProps, 'onExpandChange'> & Pick<ThreadHeaderProps, 'expanded' | 'onExpand'>;

function Thread(props: ThreadProps) {
  const { canWrite, initialReply, open = true, root, rootTitle } = props;
  const { formatMessage } = useAppIntl();
  const known = useMessagesToShow(props.transport.threadRepliesFor?.(root.id) ?? NO_REPLIES);
  const [unfolds, setUnfolds] = useState(false);
  const isDoubtful = ({ id }: TimelineMessage) => props.transport.doubtfulIds?.has(id) === true;
  const doubtful = known.filter(isDoubtful);
  const replies = unfolds || doubtful.length === 0 ? known : known.filter((reply) => !isDoubtful(reply));
  // Includes collapsed replies, because links can lead to them.
  const transport = threadTransport(props, known);
  const { sendThreadReply, threadRefusal } = transport;
  const title = props.title ?? formatMessage(rootTitle ? MESSAGES.post : MESSAGES.thread);
  const allMessages = initialReply ? [...transport.messages, initialReply] : transport.messages;
  const writing: ConversationWriting | undefined =
    canWrite && !threadRefusal && props.place && sendThreadReply
      ? {
          ...props.place,
          // The host may pass everything that its own composer uses, but typing in a thread isn't signalled.
          onTyping: undefined,
          canAnswer: true,
          autoFocus: props.autoFocus ?? false,
          onLeave: props.onClose,
          draftScope: `thread:${root.id}`,
          placeholder:
            props.placeholder ?? formatMessage(rootTitle ? MESSAGES.placeholderComment : MESSAGES.placeholderReply),
          send: (text, tags, replyTo) =>
            sendThreadReply(allMessages.find(({ id }) => id === replyTo?.id) ?? root, text, tags),
        }
      : undefined;
  return (
    <ConversationColumn
      id={root.id}
      room={props.permalink}
      transport={transport}
      allMessages={allMessages}
      focus={{ scope: 'thread', enabled: open }}
      initialReply={initialReply}
      writing={writing}
      header={!props.hideHeader && <ThreadHeader {...props} title={title} count={replies.length} />}
      insteadOfComposer={
        (!canWrite || threadRefusal) &&
        (props.readOnlyNotice || (
          <p className="flex-none border-t border-line px-4 py-3 text-sm text-muted-foreground">
            {threadRefusal ?? formatMessage(MESSAGES.joinToReply)}
          </p>
        ))
      }
      messageActions={props.messageActions}
      messageExtras={props.messageExtras}
      renderList={(list) => (
        <ThreadList
          {...props}
          {...list}
          title={title}
          replies={replies}
          newest={known.at(-1)}
          unfold={(id) => {
            const isFolded = !unfolds && doubtful.some((reply) => reply.id === id);
            if (isFolded) setUnfolds(true);
            return isFolded;
          }}
          inserts={[
            ...(props.inserts ?? []),
            ...doubtful.slice(0, 1).map(({ created_at }) => ({
              at: created_at - 1,
              key: 'doubtful',
              node: (
                <FloodNotice
                  count={doubtful.length}
                  authors={new Set(doubtful.map(({ pubkey }) => pubkey)).size}
                  reason="doubtful"
                  expanded={unfolds}
                  onToggle={() => setUnfolds(!unfolds)}
                />
              ),
            })),
          ]}
          isLoading={transport.isLoading}
          open={open}
          takesFocus={!writing && props.autoFocus === true}
        />
      )}
    />
  );
}

/** Presents a thread as a conversation that consists of its root message and the replies. */
const threadTransport = (
  { canWrite, root, transport }: Pick<ThreadProps, 'canWrite' | 'root' | 'transport'>,
  replies: readonly TimelineMessage[],
): TimelineTransport => ({
  ...transport,
  messages: [root, ...replies],
  isLoading: transport.threadLoading?.(root.id) ?? false,
  canWrite,
  // A thread is loaded as a whole, and its messages can't start threads. Pins and polls belong to the conversation.
  hasMore: false,
  threadRepliesFor: undefined,
  isPinned: undefined,
  togglePin: undefined,
  sendPoll: undefined,
});
