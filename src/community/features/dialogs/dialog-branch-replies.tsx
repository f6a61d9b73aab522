import { MessageSquareText } from 'lucide-react';
import type { ReactNode } from 'react';
import { tavrineThreadReadKey } from '#src/core/names/room-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { DialogBranch } from './dialog-flow.ts';
import { messagePreviewText } from './message-preview-text.ts';

const MESSAGES = messageDescriptorMap({
  thread: { id: 'threadPanel.thread', defaultMessage: 'Thread' },
  replies: { id: 'threadPanel.replyCount', defaultMessage: '{count, plural, one {# reply} other {# replies}}' },
  newReplies: { id: 'tavrinePage.threads.newReplies', defaultMessage: 'New replies' },
});

export interface DialogBranchRepliesProps {
  readonly branch: DialogBranch;
  /** The first message of the thread, if it is known. */
  readonly root: TimelineMessage | undefined;
  /** Whether this is the first of the replies. The message that they answer is shown above it. */
  readonly isFirst: boolean;
  readonly onOpen: () => void;
  /** One of the replies. */
  readonly children: ReactNode;
}

/** A reply that members wrote to a message of a dialog elsewhere, with a link to its thread. */
export function DialogBranchReplies({ branch, children, isFirst, onOpen, root }: DialogBranchRepliesProps) {
  return (
    <div className={cn('ms-4 flow-root border-s-2 border-line swipes:ms-3', isFirst && 'mt-4')}>
      {isFirst && <BranchHeading branch={branch} root={root} onOpen={onOpen} />}
      {children}
    </div>
  );
}

function BranchHeading({ branch, onOpen, root }: Pick<DialogBranchRepliesProps, 'branch' | 'onOpen' | 'root'>) {
  const { formatMessage } = useAppIntl();
  const { me } = useCommunityPage();
  const { getLastRead } = useReadState();
  const { replies, rootId } = branch;
  const latest = replies.at(-1);
  const isNew = latest && latest.pubkey !== me && latest.created_at > getLastRead(tavrineThreadReadKey(rootId));
  return (
    <button
      type="button"
      onClick={onOpen}
      className="group/branch mx-4 flex max-w-[calc(100%-2rem)] items-center gap-1.5 text-sm touch:-mb-3 touch:min-h-11"
    >
      <MessageSquareText aria-hidden className="size-4 flex-none text-muted-foreground" />
      <span className="truncate font-semibold group-hover/branch:underline">
        {(root && messagePreviewText(root)) || formatMessage(MESSAGES.thread)}
      </span>
      <span className="num flex-none text-muted-foreground">
        · {formatMessage(MESSAGES.replies, { count: replies.length })}
      </span>
      {isNew && <UnreadDot label={formatMessage(MESSAGES.newReplies)} />}
    </button>
  );
}
