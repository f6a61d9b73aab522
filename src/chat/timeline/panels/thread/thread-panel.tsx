import { ArrowDown } from 'lucide-react';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { useIsSettingsOverlayOpen } from '#src/shell/routes/overlays.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import { ScrollArea } from '#src/shell/ui/scroll-area.tsx';
import { ChatComposer, type ChatComposerProps } from '#src/chat/composer/chat-composer.tsx';
import type { ChatPlace } from '#src/chat/composer/types.ts';
import { useMessageProps } from '#src/chat/conversation/use-message-props.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { FloatingButton } from '../../list/jump-buttons.tsx';
import { useMessageFocus } from '../../list/page/use-message-focus.ts';
import { ComposerAnchorProvider } from '../../message/menu/composer-anchor.ts';
import type { ThreadInsert } from './plan-thread-rows.ts';
import { ThreadHeader, type ThreadHeaderProps } from './thread-header.tsx';
import type { ThreadMessageProps } from './thread-message.tsx';
import { ThreadRows } from './thread-rows.tsx';
import { ThreadScroller } from './thread-scroller.ts';
import { useShownReplies } from './use-shown-replies.ts';
import { watchVisibleMessages } from './watch-visible-messages.ts';

const MESSAGES = messageDescriptorMap({
  thread: { id: 'threadPanel.thread', defaultMessage: 'Thread' },
  post: { id: 'threadPanel.post', defaultMessage: 'Post' },
  jumpToLatest: { id: 'threadPanel.jumpToLatest', defaultMessage: 'Jump to latest' },
  jumpToLatestReplies: { id: 'threadPanel.jumpToLatestReplies', defaultMessage: 'Jump to latest replies' },
  placeholderReply: { id: 'threadPanel.placeholderReply', defaultMessage: 'Reply in thread…' },
  placeholderComment: { id: 'threadPanel.placeholderComment', defaultMessage: 'Add a comment…' },
  joinToReply: { id: 'threadPanel.joinToReply', defaultMessage: 'Join this channel to reply.' },
});

const NO_REPLIES: readonly TimelineMessage[] = [];

export interface ThreadPanelProps extends ChatPlace, Pick<ChatComposerProps, 'autoFocus'> {
  /** The message that began the thread. */
  readonly root: TimelineMessage;
  /** The root is a post with this title, and its replies are comments. */
  readonly rootTitle?: string | undefined;
  readonly transport: TimelineTransport;
  /** The person may reply and react. */
  readonly canWrite: boolean;
  /** False while it slides out. */
  readonly open?: boolean;
  /** The thread's address; links to its messages are made of it. */
  readonly permalink?: AppRoute | undefined;
  readonly onClose: () => void;
  /** Told at first too. */
  readonly onExpandChange?: ((expanded: boolean) => void) | undefined;
  readonly title?: string | undefined;
  /** The caller draws its own. */
  readonly hideHeader?: boolean;
  /** Above the root. */
  readonly rootHeader?: ReactNode;
  /** The root can be neither edited nor deleted. */
  readonly rootReadOnly?: boolean;
  readonly placeholder?: string | undefined;
  /** In place of the composer for those who can't write. */
  readonly readOnlyNotice?: string | undefined;
  /** Replies can answer and quote each other. */
  readonly nestedReplies?: boolean;
  /** What the composer answers at first. */
  readonly initialReply?: TimelineMessage | undefined;
  /** Told what is in view. With it, new replies leave the reader where they are. */
  readonly onReadMessages?: ((messages: readonly TimelineMessage[]) => void) | undefined;
  /** Rows among the replies, placed by their time. */
  readonly inserts?: readonly ThreadInsert[] | undefined;
}

/** A message with all that was answered to it, and a composer for more. */
export function ThreadPanel({ onExpandChange, ...props }: ThreadPanelProps) {
  const { open = true, onClose } = props;
  const [expanded, setExpanded] = useState(false);
  const tell = useEffectEvent(() => onExpandChange?.(expanded));
  useEffect(() => tell(), [expanded]);
  useAndroidBack(() => {
    onClose();
    return true;
  }, open);
  const key = `${props.root.id}:${props.initialReply?.id}`;
  return <Thread key={key} {...props} expanded={expanded} onExpand={setExpanded} />;
}

type ThreadProps = Omit<ThreadPanelProps, 'onExpandChange'> & Pick<ThreadHeaderProps, 'expanded' | 'onExpand'>;

function Thread(props: ThreadProps) {
  const { root, rootTitle, transport, canWrite, open = true, nestedReplies = false } = props;
  const { formatMessage } = useAppIntl();
  const replies = useShownReplies(transport.threadRepliesFor?.(root.id) ?? NO_REPLIES);
  const isLoading = transport.threadLoading?.(root.id) ?? false;
  const messages = [root, ...replies];

  const { area, canJump, scroller } = useThreadScroller(replies.length, isLoading, props.onReadMessages !== undefined);
  useReadReports(area, messages, open && !isLoading, props.onReadMessages);
  const clearFocus = useMessageFocus({
    messages,
    isLoading,
    scrollTo: scroller.scrollToMessage,
    scope: 'thread',
    enabled: open,
  });

  const { answered, onEditLast, replyTarget, replyTo, setReplyTarget, ...handling } = useMessageProps({
    transport,
    messages,
    findMessage: (id) => [...messages, props.initialReply].find((message) => message?.id === id),
    canWrite,
    canReply: nestedReplies && canWrite,
    initialReply: props.initialReply,
    permalink: props.permalink,
  });
  const messageProps = (event: TimelineMessage): ThreadMessageProps => ({
    ...handling.messageProps(event),
    onJumpToReply: scroller.scrollToMessage,
  });

  const { sendThreadReply } = transport;
  const send = async (content: string, tags: string[][]) => {
    try {
      await sendThreadReply?.(answered ?? root, content, tags);
    } catch (error) {
      setReplyTarget(replyTarget); // The text comes back into the composer, and it still answers the same message.
      throw error;
    }
    clearFocus();
  };

  const composer = useRef<HTMLElement>(null);
  const title = props.title ?? formatMessage(rootTitle ? MESSAGES.post : MESSAGES.thread);
  const notice = props.readOnlyNotice ?? (canWrite ? undefined : formatMessage(MESSAGES.joinToReply));
  return (
    <ComposerAnchorProvider value={composer}>
      <div className="flex min-h-0 flex-1 flex-col">
        {!props.hideHeader && <ThreadHeader {...props} title={title} count={replies.length} />}
        <div className="relative flex min-h-0 flex-1 flex-col">
          <ScrollArea ref={area} aria-label={title} className="flex-1 [overflow-anchor:none]">
            <div className="flow-root pb-4">
              <ThreadRows
                {...props}
                replies={replies}
                nestedReplies={nestedReplies}
                isLoading={isLoading}
                messageProps={messageProps}
              />
            </div>
          </ScrollArea>
          {canJump && (
            <FloatingButton
              className="bottom-3"
              icon={<ArrowDown aria-hidden className="size-4" />}
              label={formatMessage(MESSAGES.jumpToLatestReplies)}
              onClick={scroller.scrollToBottom}
            >
              {formatMessage(MESSAGES.jumpToLatest)}
            </FloatingButton>
          )}
        </div>
        {canWrite && sendThreadReply ? (
          <ChatComposer
            {...props}
            draftScope={`thread:${root.id}`}
            sealed={transport.isRumor}
            canMentionEveryone={transport.canMentionEveryone}
            canSend={transport.canSend}
            replyTo={answered && replyTo}
            onCancelReply={() => setReplyTarget(undefined)}
            onJumpToReply={scroller.scrollToMessage}
            onEditLast={onEditLast}
            onSent={scroller.scrollToBottom}
            placeholder={
              props.placeholder ?? formatMessage(rootTitle ? MESSAGES.placeholderComment : MESSAGES.placeholderReply)
            }
            sendOverride={send}
          />
        ) : (
          notice && <p className="flex-none border-t border-line px-4 py-3 text-sm text-muted-foreground">{notice}</p>
        )}
      </div>
    </ComposerAnchorProvider>
  );
}

function useThreadScroller(replyCount: number, isLoading: boolean, keepsPlace: boolean) {
  const area = useRef<HTMLElement>(null);
  const [canJump, setCanJump] = useState(false);
  const [scroller] = useState(() => new ThreadScroller(setCanJump));
  useLayoutEffect(() => (area.current ? scroller.attach(area.current) : undefined), [scroller]);
  const follow = useEffectEvent(() => scroller.followReplies(keepsPlace));
  useLayoutEffect(() => {
    if (!isLoading) follow();
  }, [replyCount, isLoading]);
  return { area, canJump, scroller };
}

function useReadReports(
  area: Readonly<{ current: HTMLElement | null }>,
  messages: readonly TimelineMessage[],
  isShown: boolean,
  onReadMessages: ThreadPanelProps['onReadMessages'],
): void {
  const isCovered = useIsSettingsOverlayOpen();
  const isReading = onReadMessages !== undefined && isShown && !isCovered;
  const report = useEffectEvent((seen: ReadonlySet<string>) =>
    onReadMessages?.(messages.filter(({ id }) => seen.has(id))),
  );
  useEffect(
    () => (isReading && area.current ? watchVisibleMessages(area.current, (seen) => report(seen)) : undefined),
    [area, isReading],
  );
}
