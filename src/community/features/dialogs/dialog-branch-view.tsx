import { type ReactNode, useRef, useState } from 'react';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { tavrineThreadReadKey } from '#src/core/names/room-keys.ts';
import { CoverDepthContext, useCover } from '#src/shell/gestures/covers.ts';
import { useMediaQuery } from '#src/shell/gestures/use-media-query.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import type { ReplyTarget, TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useIsShown } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { tombstoneRoot } from '#src/chat/timeline/list/threads/tombstone.ts';
import { ThreadPanelColumn } from '#src/chat/timeline/panels/thread/thread-panel-column.tsx';
import { ThreadPanel } from '#src/chat/timeline/panels/thread/thread-panel.tsx';
import { useChannelLimits } from '#src/community/view/channel/use-channel-limits.ts';
import { useChannelWriting } from '#src/community/view/channel/use-channel-writing.ts';
import { mayWriteAtAll, useCommunityPage } from '#src/community/view/community-page.ts';
import { readUpToWatermark } from './read-up-to-watermark.ts';

export interface OpenBranch {
  readonly source: ChannelId;
  readonly rootId: EventId;
  readonly permalink: AppRoute;
  /** The message that the composer replies to initially. */
  readonly answered: ReplyTarget | undefined;
}

export interface DialogBranchViewProps extends Pick<BranchThreadProps, 'answerable' | 'onClose'> {
  readonly branch: OpenBranch | undefined;
  /** The transport of the branch's channel. */
  readonly transport: TimelineTransport | undefined;
  /** The first message of the branch, unless it was deleted. */
  readonly root: TimelineMessage | undefined;
  /** The dialog. */
  readonly children: ReactNode;
}

/** Shows a branch of a dialog beside it, or on top of it on narrow screens. */
export function DialogBranchView({ branch, children, root, transport, ...thread }: DialogBranchViewProps) {
  const [isExpanded, setExpanded] = useState(false);
  const hasRoomBeside = useMediaQuery('(min-width: 75rem)');
  const open = branch && transport && { branch, transport, root: root ?? tombstoneRoot(branch.rootId) };
  // Keeps the content while the panel slides out.
  const [last, setLast] = useState(open);
  if (open && !isSame(open, last)) setLast(open);
  const shown = open ?? last;
  const isCovering = open !== undefined && (isExpanded || !hasRoomBeside);
  const depth = useCover(isCovering);
  return (
    <div className="relative flex min-h-0 flex-1 overflow-clip">
      <div
        inert={isCovering}
        className={cn('flex min-h-0 min-w-0 flex-1 flex-col', open && isExpanded && 'thread:hidden')}
      >
        {children}
      </div>
      <CoverDepthContext value={depth}>
        <ThreadPanelColumn open={open !== undefined} expanded={isExpanded}>
          {shown && (
            <BranchThread
              key={shown.branch.rootId}
              {...thread}
              {...shown}
              isOpen={open !== undefined}
              onExpandChange={setExpanded}
            />
          )}
        </ThreadPanelColumn>
      </CoverDepthContext>
    </div>
  );
}

type Shown = Pick<BranchThreadProps, 'branch' | 'root' | 'transport'>;

const isSame = (a: Shown, b: Shown | undefined): boolean =>
  a.transport === b?.transport &&
  a.branch.rootId === b.branch.rootId &&
  a.branch.answered === b.branch.answered &&
  a.root.content === b.root.content &&
  a.root.pubkey === b.root.pubkey;

interface BranchThreadProps {
  readonly branch: OpenBranch;
  readonly transport: TimelineTransport;
  readonly root: TimelineMessage;
  /** Takes the place of the first message if that was deleted and its author is known. */
  readonly answerable: TimelineMessage | undefined;
  readonly isOpen: boolean;
  readonly onClose: () => void;
  readonly onExpandChange: (expanded: boolean) => void;
}

const NOT_TYPING = () => {};

function BranchThread(props: BranchThreadProps) {
  const { answerable, branch, isOpen, root, transport } = props;
  const { answered, permalink, rootId, source } = branch;
  const page = useCommunityPage();
  const channel = page.channels.find(({ idHex }) => idHex === source);
  const writing = useChannelWriting(channel, NOT_TYPING, useChannelLimits(channel).fileRefusal);
  const noteRead = useReadNotes(rootId, transport);
  return (
    <ThreadPanel
      place={writing}
      root={root}
      transport={{
        ...transport,
        sendThreadReply: async (parent, text, tags) =>
          transport.sendThreadReply?.(parent.id === rootId ? (answerable ?? parent) : parent, text, tags),
      }}
      canWrite={mayWriteAtAll(page)}
      nestedReplies
      // oxlint-disable-next-line jsx-a11y/no-autofocus -- asked for by whoever wants to answer
      autoFocus={answered !== undefined}
      initialReply={answered?.id === rootId ? undefined : answered}
      open={isOpen}
      permalink={permalink}
      onClose={props.onClose}
      onExpandChange={props.onExpandChange}
      onReadMessages={noteRead}
    />
  );
}

/** Marks the thread as read up to the point to which the user has seen all messages. Hidden messages are ignored. */
function useReadNotes(rootId: string, transport: TimelineTransport): (seen: readonly TimelineMessage[]) => void {
  const { lastReadNow, markRead } = useReadMarker();
  const isShown = useIsShown();
  const seenIds = useRef(new Set<string>());
  return (seen) => {
    for (const { id } of seen) seenIds.current.add(id);
    const replies = transport.threadRepliesFor?.(rootId).filter(isShown) ?? [];
    const key = tavrineThreadReadKey(rootId);
    const lastRead = lastReadNow(key);
    const until = readUpToWatermark(replies, seenIds.current, lastRead);
    if (until > lastRead) markRead(key, until);
  };
}
