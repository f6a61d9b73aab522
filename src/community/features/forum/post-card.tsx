import { ExternalLink, MessageSquare } from 'lucide-react';
import { memo } from 'react';
import { formatAgo } from '#src/core/age-format.ts';
import { formatDateTime, toIsoTimestamp } from '#src/core/time-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { useIsMediaHeld, useIsMuted, useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { revealMedia } from '#src/media/hold/revealed-media.ts';
import { HeldMediaPlaceholder } from '#src/chat/render/content/pictures/held-media-placeholder.tsx';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { FailureLine } from '#src/chat/timeline/message/failure-line.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import type { ForumPost } from '#src/community/admin/forum/forum-threads.ts';
import { imageAttachmentsWithDims } from '#src/community/admin/messages/message-attachments.ts';
import { FORUM_TEXTS } from './forum-texts.ts';
import { PostMenu } from './post-menu.tsx';
import { PostPictures } from './post-pictures.tsx';

const MESSAGES = messageDescriptorMap({
  newActivity: { id: 'forumFeed.newActivity', defaultMessage: 'New activity' },
  activeAgo: { id: 'forumFeed.activeAgo', defaultMessage: '· active {time}' },
  actions: { id: 'forumFeed.postActions', defaultMessage: 'Post actions' },
  open: { id: 'forumFeed.openPost', defaultMessage: 'Open post' },
  delete: { id: 'forumFeed.deletePost', defaultMessage: 'Delete post' },
});
const MAX_AVATARS = 3;

const picturesOf = rememberPerRow(imageAttachmentsWithDims);

/** The id of the element that gets the focus when the user returns from the post. */
export const postCardId = (postId: string): string => `post-${postId}`;

export interface PostCardProps {
  readonly post: ForumPost;
  /** Whether others have written since the user's last visit. */
  readonly isNew: boolean;
  /** Whether no relay has accepted the post. */
  readonly isUnsent: boolean;
  readonly onOpen: (post: ForumPost) => void;
  readonly onRetry: (root: TimelineMessage) => void;
  readonly onDiscard: (root: TimelineMessage) => void;
  readonly onDelete?: ((post: ForumPost) => void) | undefined;
}

/** A post in the list, with its authors and its state. */
export const PostCard = memo(function PostCard(props: PostCardProps) {
  'use no memo'; // The compiler would keep the times in the previous language.
  const { isNew, isUnsent, onDelete, onDiscard, onOpen, onRetry, post } = props;
  const { formatMessage } = useAppIntl();
  const { lastActivityAt, participants, replyCount, root, title } = post;
  const pictures = picturesOf(root);
  const held = useHeldPictures(post);
  return (
    <article
      aria-label={title}
      className={cn('group/post relative border-b border-line hover:bg-wash', isNew && 'bg-primary/7')}
    >
      <button
        id={postCardId(root.id)}
        type="button"
        onClick={() => onOpen(post)}
        className="grid w-full grid-cols-[2.25rem_minmax(0,1fr)_auto] gap-x-3 px-4 py-3 text-start -outline-offset-2 swipes:px-3"
      >
        <PersonAvatar pubkey={root.pubkey} className="size-9" />
        <span className="min-w-0">
          <span className="flex gap-2">
            {isNew && <UnreadDot label={formatMessage(MESSAGES.newActivity)} className="mt-1.75" />}
            <span className={cn('line-clamp-2 text-base wrap-anywhere', isNew ? 'font-semibold' : 'font-medium')}>
              {title}
            </span>
          </span>
          <span className="flex flex-wrap gap-x-1 text-sm text-muted-foreground">
            <span className="max-w-full truncate">
              <UserName pubkey={root.pubkey} />
            </span>
            <time dateTime={toIsoTimestamp(root.created_at)} title={formatDateTime(root.created_at)}>
              · <ShortAge since={root.created_at} />
            </time>
            {replyCount > 0 && (
              <time dateTime={toIsoTimestamp(lastActivityAt)} title={formatDateTime(lastActivityAt)}>
                {formatMessage(MESSAGES.activeAgo, { time: formatAgo(lastActivityAt) })}
              </time>
            )}
          </span>
          {pictures.length > 0 && !held && (
            <span className="mt-2 block">
              <PostPictures pictures={pictures} />
            </span>
          )}
        </span>
        {/* Space for the menu beside it. */}
        <span className="me-9 flex h-6 items-center gap-2 touch:me-10">
          {replyCount > 0 && (
            <>
              <span aria-hidden className="flex *:ring-2 *:ring-(--ground) *:not-first:-ms-1.25 max-sm:hidden">
                {participants.slice(0, MAX_AVATARS).map((pubkey) => (
                  <PersonAvatar key={pubkey} pubkey={pubkey} className="size-5" />
                ))}
              </span>
              <span
                className={cn(
                  'num inline-flex items-center gap-1 text-sm',
                  isNew ? 'font-semibold' : 'text-muted-foreground',
                )}
              >
                <MessageSquare aria-hidden className="size-3.5" />
                <span aria-hidden>{replyCount}</span>
                <span className="sr-only">{formatMessage(FORUM_TEXTS.commentCount, { count: replyCount })}</span>
              </span>
            </>
          )}
        </span>
      </button>
      {held && (
        <div className="ps-16 pe-4 pb-3 swipes:ps-15">
          <HeldMediaPlaceholder kind="image" {...held} onLoad={() => revealMedia(root.id)} />
        </div>
      )}
      {isUnsent && (
        <div className="ps-16 pe-4 pb-3 swipes:ps-15">
          <FailureLine onRetry={() => onRetry(root)} onDiscard={() => onDiscard(root)} />
        </div>
      )}
      <PostMenu
        label={formatMessage(MESSAGES.actions)}
        deleteLabel={formatMessage(MESSAGES.delete)}
        onDelete={onDelete && (() => onDelete(post))}
        className="absolute inset-e-3 top-2 size-8 touch:inset-e-1 touch:top-0.5"
      >
        <DropdownMenuItem onSelect={() => onOpen(post)}>
          <ExternalLink aria-hidden />
          {formatMessage(MESSAGES.open)}
        </DropdownMenuItem>
      </PostMenu>
    </article>
  );
});

/** `undefined` if all pictures may load. */
function useHeldPictures({ root }: ForumPost) {
  const { id, pubkey } = root;
  const isHeld = useMediaHostHold(pubkey, id);
  const isAuthorHeld = useIsMediaHeld(pubkey);
  const blocked = useIsMuted(pubkey);
  const pictures = picturesOf(root);
  const held = pictures.find(({ fallbacks = [], url }) => [url, ...fallbacks].some((address) => isHeld(address)));
  if (!held) return undefined;
  return { blocked, count: pictures.length, host: isAuthorHeld ? undefined : new URL(held.url).hostname };
}
