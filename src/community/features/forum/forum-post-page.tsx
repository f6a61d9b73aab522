import { ArrowLeft, MessageSquarePlus, Pin, Reply } from 'lucide-react';
import { useContext, useEffect, useImperativeHandle, useRef, useState, type ReactNode } from 'react';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { POLL_KIND } from '#src/core/nostr/kinds.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import type { TavrineRoute } from '#src/shell/routes/route-path.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { ConversationColumn, type ConversationList } from '#src/chat/conversation/conversation-column.tsx';
import type { ConversationProps, ConversationWriting } from '#src/chat/conversation/types.ts';
import type { ReplyTarget, TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { findTimelineElement } from '#src/chat/timeline/list/scroll/view-position.ts';
import { flashMessageHighlight } from '#src/chat/timeline/list/scroll/flash-message-highlight.ts';
import { isTombstoneRow } from '#src/chat/timeline/list/threads/tombstone.ts';
import { focusRow } from '#src/chat/timeline/message/row/row-focus.ts';
import { ThreadMessage } from '#src/chat/timeline/panels/thread/thread-message.tsx';
import { useWhenSeen } from '#src/chat/read-marks/use-when-seen.ts';
import { FORUM_TEXTS } from './forum-texts.ts';
import { nestComments, type NestedComment } from './nest-comments.ts';
import { PostComposer } from './post-composer.tsx';
import { PostMessage } from './post-message.tsx';

const MESSAGES = messageDescriptorMap({
  notLoaded: {
    id: 'forumPostPage.notLoaded',
    defaultMessage: "The post isn't loaded. It may be older than the channel window.",
  },
  blocked: { id: 'forumPostPage.authorBlocked', defaultMessage: 'You blocked the person who wrote this post.' },
  add: { id: 'forumPostPage.addComment', defaultMessage: 'Add a comment' },
  comment: { id: 'forumPostPage.comment', defaultMessage: 'Comment' },
  join: { id: 'forumPostPage.joinToComment', defaultMessage: 'Join this channel to comment.' },
  comments: { id: 'forumPostPage.comments', defaultMessage: 'Comments' },
  none: { id: 'forumPostPage.noComments', defaultMessage: 'No comments yet' },
  replyingToLower: { id: 'forumPostPage.replyingToLower', defaultMessage: 'replying to {name}' },
  writeReply: { id: 'forumPostPage.writeReply', defaultMessage: 'Write a reply' },
});
/** Deeper replies aren't indented further, but name the author they reply to. */
const MAX_INDENT = 4;
const INDENT_REM = 1.5;
const NO_REPLIES: readonly TimelineMessage[] = [];

export interface ForumPostPageProps extends Pick<ConversationProps, 'messageExtras'> {
  /** A placeholder until the post is loaded. */
  readonly post: TimelineMessage;
  readonly title: string | undefined;
  readonly isPinned: boolean;
  /** The channel's transport. */
  readonly transport: TimelineTransport;
  readonly isLoading: boolean;
  /** Missing if the user can't write here. */
  readonly writing: ConversationWriting | undefined;
  /** Explains why the user can't write here. */
  readonly readOnlyNotice: ReactNode;
  readonly permalink: TavrineRoute;
  /** Called with the time of the newest comment that the user has seen. */
  readonly onRead: (newestSecs: number) => void;
  readonly onBack: () => void;
}

/** A post with its comments and composers. Give each post its own instance. */
export function ForumPostPage(props: ForumPostPageProps) {
  const { isLoading, onBack, onRead, permalink, post, transport } = props;
  const replies = transport.threadRepliesFor?.(post.id) ?? NO_REPLIES;
  const comments = useMessagesToShow(replies);
  // Hidden comments count as read as well, or the post would stay marked as new.
  const newestSecs = Math.max(post.created_at, ...replies.slice(-1).map(({ created_at }) => created_at));
  useWhenSeen(newestSecs, () => newestSecs > 0 && onRead(newestSecs));
  const isCovered = useContext(PaneCoveredContext);
  useAndroidBack(() => {
    onBack();
    return true;
  }, !isCovered);
  return (
    <ConversationColumn
      id={post.id}
      room={permalink}
      transport={{
        ...transport,
        messages: [post, ...comments],
        isLoading,
        // Comments are loaded completely and can't start threads of their own.
        hasMore: false,
        threadRepliesFor: undefined,
        sendPoll: undefined,
        // Deleting the post itself also leaves the page, which would be empty.
        deleteMessage:
          transport.deleteMessage &&
          ((message) => {
            transport.deleteMessage?.(message);
            if (message.id === post.id) onBack();
          }),
      }}
      focus={{ scope: 'thread', enabled: true }}
      writing={undefined}
      messageExtras={props.messageExtras}
      renderList={(list) => <PostWithComments {...props} {...list} comments={comments} />}
    />
  );
}

type Answering = ReplyTarget | undefined;

interface PostWithCommentsProps extends ForumPostPageProps, ConversationList {
  readonly comments: readonly TimelineMessage[];
}

function PostWithComments(props: PostWithCommentsProps) {
  const { comments, handle, isLoading, messageProps, onBack, onEditLast, post, title, transport, writing } = props;
  const { formatMessage } = useAppIntl();
  const area = useRef<HTMLElement>(null);
  // Only one composer is open at a time. Text in the others is kept as a draft.
  const [answering, setAnswering] = useState<Answering>();
  const expectOwnComment = useOwnCommentInView(area, comments);
  useImperativeHandle(handle, () => ({
    scrollToMessage: (id) => {
      const element = area.current && findTimelineElement(area.current, id);
      if (!element) return false;
      flashMessageHighlight(element, true);
      focusRow(element);
      return true;
    },
    pinToBottom: () => {},
    maintainBottom: () => {},
  }));
  const stopAnswering = (id: string) => setAnswering((current) => (current?.id === id ? undefined : current));
  const composerFor = (target: ReplyTarget) => {
    if (!writing) return null;
    const isPost = target.id === post.id;
    const message = isPost ? post : comments.find(({ id }) => id === target.id);
    const close = () => {
      stopAnswering(target.id);
      if (!isPost && area.current) focusRow(findTimelineElement(area.current, target.id));
    };
    return (
      <PostComposer
        key={target.id}
        {...{ onEditLast, transport, writing }}
        draftScope={isPost ? `thread:${post.id}` : `thread:${post.id}:${target.id}`}
        placeholder={formatMessage(isPost ? MESSAGES.add : MESSAGES.writeReply)}
        submitLabel={formatMessage(isPost ? MESSAGES.comment : COMMON_MESSAGES.reply)}
        takesFocus
        replyTo={isPost && !target.replyQuote ? undefined : target}
        send={async (text, tags) => {
          expectOwnComment();
          if (message) await transport.sendThreadReply?.(message, text, tags);
        }}
        onCancelReply={() => stopAnswering(target.id)}
        onCancel={close}
        onSent={close}
      />
    );
  };
  const onReply = writing && setAnswering;
  const isPostOpen = answering?.id === post.id;
  return (
    <ScrollArea ref={area} aria-label={title ?? formatMessage(MESSAGES.comments)} className="min-h-0 flex-1">
      <div className="max-w-3xl py-3">
        <Button variant="ghost" icon={<ArrowLeft />} onClick={onBack} className="ms-0.5 swipes:-ms-0.5">
          {formatMessage(FORUM_TEXTS.allPosts)}
        </Button>
        <div className="px-4 pt-2 swipes:px-3">
          {props.isPinned && (
            <p className="caps flex items-center gap-1 pb-1">
              <Pin aria-hidden className="size-3 stroke-2" />
              {formatMessage(FORUM_TEXTS.pinned)}
            </p>
          )}
          {title && (
            <h2 ref={takeLostFocus} tabIndex={-1} className="text-xl font-semibold wrap-anywhere">
              {title}
            </h2>
          )}
        </div>
        <Post {...props} message={{ ...messageProps(post), onReply }} />
        <div className="pt-3">
          {isPostOpen && composerFor(answering)}
          {!isPostOpen && writing && (
            <Button
              ref={takeLostFocus}
              icon={<MessageSquarePlus />}
              onClick={() => setAnswering(post)}
              className="ms-4 swipes:ms-3"
            >
              {formatMessage(MESSAGES.add)}
            </Button>
          )}
          {!writing &&
            (props.readOnlyNotice || (
              <p className="px-4 text-sm text-muted-foreground swipes:px-3">
                {transport.threadRefusal ?? formatMessage(MESSAGES.join)}
              </p>
            ))}
        </div>
        <h3 className="caps flex items-center gap-2 px-4 pt-6 swipes:px-3">
          {commentHeading(formatMessage, comments.length, isLoading)}
          {isLoading && <Spinner className="size-3" />}
        </h3>
        {nestComments(post.id, comments).map((nested) => (
          <Comment
            key={nested.comment.renderKey ?? nested.comment.id}
            {...nested}
            message={{ ...messageProps(nested.comment), onReply }}
          >
            {answering?.id === nested.comment.id && composerFor(answering)}
          </Comment>
        ))}
      </div>
    </ScrollArea>
  );
}

/** Scrolls to the user's own new comment, which appears at the end of the list or below its parent. */
function useOwnCommentInView(
  area: Readonly<{ current: HTMLElement | null }>,
  comments: readonly TimelineMessage[],
): () => void {
  const { user } = useContext(CurrentUserContext);
  const newestId = comments.findLast(({ pubkey }) => pubkey === user?.pubkey)?.id;
  const isExpected = useRef(false);
  useEffect(() => {
    if (!newestId || !isExpected.current || !area.current) return;
    isExpected.current = false;
    findTimelineElement(area.current, newestId)?.scrollIntoView({ block: 'nearest' });
  }, [area, newestId]);
  return () => {
    isExpected.current = true;
  };
}

function commentHeading(
  formatMessage: ReturnType<typeof useAppIntl>['formatMessage'],
  count: number,
  isLoading: boolean,
): string {
  if (isLoading) return formatMessage(MESSAGES.comments);
  return count > 0 ? formatMessage(FORUM_TEXTS.commentCount, { count }) : formatMessage(MESSAGES.none);
}

type MessageProps = ReturnType<ConversationList['messageProps']>;

interface PostProps extends Pick<ForumPostPageProps, 'isLoading' | 'post'> {
  readonly message: MessageProps;
}

function Post({ isLoading, message, post }: PostProps) {
  const { formatMessage } = useAppIntl();
  const { mutedPubkeys, ready } = useContext(MuteListContext);
  const isBanned = useUserBlockedPredicate();
  const isBlocked = ready && mutedPubkeys.has(post.pubkey);
  if (isTombstoneRow(post) && isLoading) return <Spinner className="mx-auto my-6 size-5" />;
  // A post from a chat can be a poll.
  if (isBanned(post.pubkey) || post.kind === POLL_KIND) return <ThreadMessage {...message} />;
  if (!isBlocked && !isTombstoneRow(post)) return <PostMessage {...message} />;
  return (
    <p className="px-4 pt-3 text-sm text-muted-foreground swipes:px-3">
      {formatMessage(isBlocked ? MESSAGES.blocked : MESSAGES.notLoaded)}
    </p>
  );
}

interface CommentProps extends NestedComment {
  readonly message: MessageProps;
  /** The composer for a reply to this comment. */
  readonly children: ReactNode;
}

function Comment({ children, comment, depth, message, parent }: CommentProps) {
  const { formatMessage } = useAppIntl();
  const steps = Math.min(depth, MAX_INDENT);
  const { canWrite, isEditing, onReply } = message;
  return (
    <div className="relative flow-root" style={{ paddingInlineStart: `${steps * INDENT_REM}rem` }}>
      <span aria-hidden className="absolute inset-y-0 start-4 swipes:start-3">
        {Array.from({ length: steps }, (_, step) => (
          <span
            key={step}
            className="absolute inset-y-0 w-px bg-(--line)"
            style={{ insetInlineStart: `${step * INDENT_REM + 0.75}rem` }}
          />
        ))}
      </span>
      {parent && depth >= MAX_INDENT && (
        <p className="ps-16 pt-2 text-xs text-muted-foreground swipes:ps-15">
          {formatMessage(MESSAGES.replyingToLower, { name: <UserName key="name" pubkey={parent.pubkey} /> })}
        </p>
      )}
      <ThreadMessage {...message} replyParent={undefined} quoteParent={parent} />
      {canWrite && !isEditing && onReply && !children && (
        <button
          type="button"
          onClick={() => onReply(comment)}
          className="ms-16 inline-flex items-center gap-1 text-xs text-muted-foreground hover:text-foreground swipes:ms-15 touch:min-h-8"
        >
          <Reply aria-hidden className="size-3.5" />
          {formatMessage(COMMON_MESSAGES.reply)}
        </button>
      )}
      {children && <div className="pt-2 ps-12 swipes:ps-0">{children}</div>}
    </div>
  );
}
