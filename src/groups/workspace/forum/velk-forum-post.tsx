import { Copy, Hash, MessageSquare } from 'lucide-react';
import { memo, useContext, useState, type MouseEvent } from 'react';
import { safeNeventEncode } from '#src/core/nostr/nip19.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { formatDateTime, toIsoTimestamp } from '#src/core/time-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { copyOrToast } from '#src/shell/ui/toasts/copy-or-toast.ts';
import type { ConversationMessageProps } from '#src/chat/conversation/conversation-message.tsx';
import { ChatContent } from '#src/chat/render/content/chat-content.tsx';
import { EVENT_ID } from '#src/chat/timeline/dom-attributes.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { FailureLine } from '#src/chat/timeline/message/failure-line.tsx';
import { DeleteDialog } from '#src/chat/timeline/message/menu/delete-dialog.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { EditedMark } from '#src/chat/timeline/message/row/edited-mark.tsx';
import { joinTabOrder, noteRowFocus, onRowKeyDown } from '#src/chat/timeline/message/row/row-focus.ts';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { PostMenu } from '#src/community/features/forum/post-menu.tsx';
import { useOpenThread } from '../use-open-thread.ts';
import type { PostVotes, VoteValue } from './use-forum-votes.ts';
import { VoteButtons } from './vote-buttons.tsx';

const MESSAGES = messageDescriptorMap({
  actions: { id: 'velkChat.postActions', defaultMessage: 'Post actions' },
  copyText: { id: 'velkChat.copyText', defaultMessage: 'Copy text' },
  copyId: { id: 'velkChat.copyPostId', defaultMessage: 'Copy post ID' },
  delete: { id: 'velkChat.deletePost', defaultMessage: 'Delete post' },
  comments: { id: 'velkChat.comments', defaultMessage: '{count, plural, one {# comment} other {# comments}}' },
  comment: { id: 'velkChat.comment', defaultMessage: 'Comment' },
});
const CONTROLS = 'a, button, input, textarea, [role=button]';

export interface VelkForumPostProps extends ConversationMessageProps, PostVotes {
  /** Undefined if the reader can't vote. */
  readonly onVote: ((post: TimelineMessage, value: VoteValue) => void) | undefined;
}

/** A forum post with its votes and a link to its comments. */
export const VelkForumPost = memo(function VelkForumPost(props: VelkForumPostProps) {
  const { event, nameBadge, onDiscard, onRetry, onVote, replies = [], sendStatus } = props;
  const { created_at: createdAt, id, pubkey, tags } = event;
  const { formatMessage } = useAppIntl();
  const openThread = useOpenThread();
  const openAsText = ({ target }: MouseEvent) => {
    const isControl = target instanceof Element && target.closest(CONTROLS);
    // The reader may have selected text to copy it.
    if (!isControl && getSelection()?.isCollapsed !== false) openThread(id);
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the arrow keys lead from post to post
    <article
      {...{ [EVENT_ID]: id }}
      ref={joinTabOrder}
      tabIndex={-1}
      aria-busy={sendStatus === 'pending' || undefined}
      onKeyDown={onRowKeyDown}
      onFocusCapture={({ currentTarget }) => noteRowFocus(currentTarget)}
      className={cn(
        'group/post mx-4 my-2 flex gap-2 rounded-lg border border-line bg-card py-2 ps-2 pe-4 hover:bg-wash swipes:mx-3 swipes:pe-3',
        sendStatus === 'pending' && 'animate-[ostrel-pulse_1.6s_var(--ease-draw)_infinite]',
        sendStatus === 'failed' && 'hatch',
      )}
    >
      <VoteButtons score={props.score} ownVote={props.ownVote} onVote={onVote && ((value) => onVote(event, value))} />
      {/* oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the button below does the same */}
      <div onClick={openAsText} className="min-w-0 flex-1 cursor-pointer text-base touch:text-[1rem]">
        <header className="flex min-h-8 items-center gap-2 text-sm">
          <PersonAvatar pubkey={pubkey} className="size-6" />
          <ProfilePreviewCard pubkey={pubkey}>
            <button type="button" className="name min-w-0 truncate underline-offset-3 hover:underline">
              <UserName pubkey={pubkey} />
            </button>
          </ProfilePreviewCard>
          {nameBadge}
          <time
            dateTime={toIsoTimestamp(createdAt)}
            data-tip={formatDateTime(createdAt)}
            className="flex-none text-muted-foreground"
          >
            · <ShortAge since={createdAt} />
          </time>
          {tags.some(([name]) => name === 'edited') && <EditedMark />}
          <Menu {...props} />
        </header>
        <ChatContent event={event} highlight={props.highlight} />
        {sendStatus === 'failed' ? (
          <FailureLine onRetry={onRetry && (() => onRetry(event))} onDiscard={onDiscard && (() => onDiscard(id))} />
        ) : (
          <button
            type="button"
            onClick={() => openThread(id, true)}
            className="-ms-1.5 mt-1 inline-flex h-7 items-center gap-1.5 rounded-sm px-1.5 text-sm font-medium text-muted-foreground hover:bg-wash-2 hover:text-foreground touch:h-9"
          >
            <MessageSquare aria-hidden className="size-4" />
            {replies.length > 0
              ? formatMessage(MESSAGES.comments, { count: replies.length })
              : formatMessage(MESSAGES.comment)}
          </button>
        )}
      </div>
    </article>
  );
});

function Menu({ canModerate = false, event, onDelete }: ConversationMessageProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useContext(CurrentUserContext);
  const [isDeleting, setDeleting] = useState(false);
  const { content, id, pubkey } = event;
  const nevent = safeNeventEncode({ id, author: pubkey });
  const canDelete = onDelete && (canModerate || pubkey === user?.pubkey);
  return (
    <>
      <PostMenu
        label={formatMessage(MESSAGES.actions)}
        deleteLabel={formatMessage(MESSAGES.delete)}
        onDelete={canDelete ? () => setDeleting(true) : undefined}
        className="ms-auto -me-1.5"
      >
        <DropdownMenuItem onSelect={() => void copyOrToast(content)}>
          <Copy aria-hidden />
          {formatMessage(MESSAGES.copyText)}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => void copyOrToast(nevent ? `nostr:${nevent}` : id)}>
          <Hash aria-hidden />
          {formatMessage(MESSAGES.copyId)}
        </DropdownMenuItem>
      </PostMenu>
      {isDeleting && (
        <DeleteDialog
          onCancel={() => setDeleting(false)}
          onConfirm={() => {
            setDeleting(false);
            onDelete?.(event);
          }}
        />
      )}
    </>
  );
}
