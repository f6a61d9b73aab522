import { Clock3, MessagesSquare, Plus, Sparkles, Trash2 } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState, type ReactNode, type Ref } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { DeferredRow } from '#src/shell/ui/parts/deferred-row.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import type { ForumOrder, ForumPost } from '#src/community/admin/forum/forum-threads.ts';
import { PostCard } from './post-card.tsx';

const MESSAGES = messageDescriptorMap({
  active: { id: 'forumFeed.sort.active', defaultMessage: 'Active' },
  newest: { id: 'forumFeed.sort.newest', defaultMessage: 'Newest' },
  newPost: { id: 'forumFeed.newPost', defaultMessage: 'New post' },
  catchingUp: { id: 'forumFeed.catchingUp', defaultMessage: 'Catching up' },
  empty: { id: 'forumFeed.empty', defaultMessage: 'No posts yet' },
  writeFirst: { id: 'forumFeed.writeFirst', defaultMessage: 'Write the first post' },
  pinned: { id: 'forumFeed.pinned', defaultMessage: 'Pinned' },
  posts: { id: 'forumFeed.posts', defaultMessage: 'Posts' },
  loadOlder: { id: 'forumFeed.loadOlder', defaultMessage: 'Load older posts' },
  loadingOlder: { id: 'forumFeed.loadingOlder', defaultMessage: 'Loading older posts' },
  deleteTitle: { id: 'forumFeed.deleteDialog.title', defaultMessage: 'Delete “{title}”?' },
  deleteDescription: {
    id: 'threadPanel.deleteDialog.description',
    defaultMessage: "This can't be undone. Relays and clients that already have it may keep their copy.",
  },
});
/** Enough posts to fill a large screen. */
const AT_ONCE = 16;
const CARD_HEIGHT_PX = 70;
const AHEAD_PX = 200;
/** How many older pages load automatically before the user has to click. */
const MAX_PAGES_UNASKED = 8;

export interface ForumFeedProps extends Pick<
  TimelineTransport,
  'discard' | 'hasMore' | 'isLoadingOlder' | 'loadOlder' | 'retry' | 'sendStatusFor'
> {
  /** In display order. */
  readonly posts: readonly ForumPost[];
  readonly sort: ForumOrder['sort'];
  readonly onSortChange: (sort: ForumOrder['sort']) => void;
  /** Whether nothing of the channel is loaded yet. */
  readonly isLoading: boolean;
  /** Whether the channel's relays are still being read. */
  readonly isSyncing: boolean;
  readonly isNew: (post: ForumPost) => boolean;
  readonly onOpen: (post: ForumPost) => void;
  /** Missing if the user can't write here. */
  readonly onNewPost?: (() => void) | undefined;
  /** The button that creates a post. */
  readonly newPostRef?: Ref<HTMLButtonElement>;
  readonly canDelete: (post: ForumPost) => boolean;
  readonly onDelete: (root: TimelineMessage) => void;
  readonly banner?: ReactNode;
  /** Replaces the message that there are no posts. */
  readonly emptyState?: ReactNode;
}

/** A channel's posts. Renders only those near the visible area. */
export function ForumFeed(props: ForumFeedProps) {
  const { canDelete, isLoading, isNew, isSyncing, onNewPost, posts } = props;
  const { formatMessage } = useAppIntl();
  const [deleting, setDeleting] = useState<ForumPost>();
  const scroller = useRef<HTMLElement>(null);
  const onOpen = useSteady(props.onOpen);
  const onRetry = useSteady((root: TimelineMessage) => props.retry?.(root));
  const onDiscard = useSteady((root: TimelineMessage) => props.discard?.(root.id));
  const pinned = posts.filter((post) => post.pinned);
  const others = pinned.length > 0 ? posts.filter((post) => !post.pinned) : posts;
  const draw = (post: ForumPost, at: number) => (
    <DeferredRow key={post.root.id} active={at >= AT_ONCE} minHeight={CARD_HEIGHT_PX} rootRef={scroller}>
      <PostCard
        post={post}
        isNew={isNew(post)}
        isUnsent={props.sendStatusFor?.(post.root.id) === 'failed'}
        onOpen={onOpen}
        onRetry={onRetry}
        onDiscard={onDiscard}
        onDelete={canDelete(post) ? setDeleting : undefined}
      />
    </DeferredRow>
  );
  return (
    <>
      {props.banner}
      <ScrollArea ref={scroller} aria-label={formatMessage(MESSAGES.posts)} className="flex min-h-0 flex-1 flex-col">
        <div className="flex flex-none flex-wrap items-center justify-between gap-2 border-b border-line px-3 py-2 swipes:px-2">
          <PillTabs
            labels="always"
            value={props.sort}
            onChange={props.onSortChange}
            tabs={[
              { id: 'active', icon: <Sparkles />, label: formatMessage(MESSAGES.active) },
              { id: 'newest', icon: <Clock3 />, label: formatMessage(MESSAGES.newest) },
            ]}
          />
          {onNewPost && (
            <Button ref={props.newPostRef} variant="primary" icon={<Plus />} onClick={onNewPost} className="me-1">
              {formatMessage(MESSAGES.newPost)}
            </Button>
          )}
        </div>
        {isLoading && posts.length === 0 && ['a', 'b', 'c', 'd'].map((key) => <CardPlace key={key} />)}
        {!isLoading &&
          posts.length === 0 &&
          (props.emptyState || (
            <EmptyState
              icon={isSyncing ? <Spinner /> : <MessagesSquare />}
              action={
                onNewPost && !isSyncing && <Button onClick={onNewPost}>{formatMessage(MESSAGES.writeFirst)}</Button>
              }
            >
              {formatMessage(isSyncing ? MESSAGES.catchingUp : MESSAGES.empty)}
            </EmptyState>
          ))}
        {pinned.length > 0 && (
          <PostList heading={formatMessage(MESSAGES.pinned)}>{pinned.map((post, at) => draw(post, at))}</PostList>
        )}
        {others.length > 0 && (
          <PostList heading={pinned.length > 0 && formatMessage(MESSAGES.posts)}>
            {others.map((post, at) => draw(post, at + pinned.length))}
          </PostList>
        )}
        {!isLoading && <OlderPosts {...props} count={posts.length} />}
      </ScrollArea>
      {deleting && (
        <ConfirmDialog
          tone="destructive"
          icon={<Trash2 />}
          title={formatMessage(MESSAGES.deleteTitle, { title: deleting.title })}
          description={formatMessage(MESSAGES.deleteDescription)}
          confirmLabel={formatMessage(COMMON_MESSAGES.delete)}
          onCancel={() => setDeleting(undefined)}
          onConfirm={() => {
            props.onDelete(deleting.root);
            setDeleting(undefined);
          }}
        />
      )}
    </>
  );
}

const CardPlace = () => (
  <div className="flex gap-3 px-4 py-3 swipes:px-3">
    <Skeleton className="size-9 flex-none rounded-full" />
    <div className="flex-1 space-y-2">
      <Skeleton className="h-4 w-3/5" />
      <Skeleton className="h-3 w-2/5" />
    </div>
  </div>
);

interface PostListProps {
  readonly heading: ReactNode;
  readonly children: ReactNode;
}

const PostList = ({ children, heading }: PostListProps) => (
  <div className="flex-none">
    {heading && <h2 className="caps px-4 pt-4 pb-1 swipes:px-3">{heading}</h2>}
    {children}
  </div>
);

interface OlderPostsProps extends Pick<ForumFeedProps, 'hasMore' | 'isLoadingOlder' | 'loadOlder'> {
  /** The number of loaded posts. */
  readonly count: number;
}

/** The end of the list, which loads the next pages automatically. */
function OlderPosts({ count, hasMore = false, isLoadingOlder = false, loadOlder }: OlderPostsProps) {
  const { formatMessage } = useAppIntl();
  const button = useRef<HTMLButtonElement>(null);
  const pagesUnasked = useRef(0);
  // If a page fails to load, the user can try again.
  const load = () => void loadOlder?.().catch(() => {});
  const goOn = useEffectEvent(() => {
    if (pagesUnasked.current >= MAX_PAGES_UNASKED) return;
    pagesUnasked.current++;
    load();
  });
  const canLoad = hasMore && loadOlder !== undefined;
  useEffect(() => {
    if (!button.current || isLoadingOlder) return undefined;
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && goOn(), {
      root: button.current.closest('section'),
      rootMargin: `${AHEAD_PX}px`,
    });
    observer.observe(button.current);
    return () => observer.disconnect();
  }, [canLoad, count, isLoadingOlder]);
  if (!canLoad) return null;
  return (
    <Button
      ref={button}
      variant="ghost"
      busy={isLoadingOlder}
      onClick={() => {
        pagesUnasked.current = 0;
        load();
      }}
      className="my-3 flex-none self-center"
    >
      {formatMessage(isLoadingOlder ? MESSAGES.loadingOlder : MESSAGES.loadOlder)}
    </Button>
  );
}
