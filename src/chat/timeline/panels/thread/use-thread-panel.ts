import { useEffect, useState } from 'react';
import { useMediaQuery } from '#src/shell/gestures/use-media-query.ts';
import { buildRouteBasePath } from '#src/shell/routes/route-functions.ts';
import { buildRoutePath, parseRoutePath, type TavrineRoute, type Nip29Route } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/** So long the panel takes to slide out, and its content stays with it. */
const THREAD_CLOSE_HOLD_MS = 200;

/** What the history remembers of the navigation that opened a thread. */
export interface ThreadRouteState {
  readonly threadAutoFocus?: boolean;
}

export interface ThreadPanelOptions {
  /** The conversation, without a thread or a message. */
  readonly room: TavrineRoute | Nip29Route | undefined;
  /** Those among which the thread's first message is looked for. */
  readonly messages: readonly TimelineMessage[];
}

export type ThreadPanelState = ReturnType<typeof useThreadPanel>;

/** The thread of a conversation that is open: the address says which. */
export function useThreadPanel({ room, messages }: ThreadPanelOptions) {
  const { pathname, state } = useLocation();
  const navigate = useNavigate();
  const [expanded, setExpanded] = useState(false);

  const roomPath = room && buildRouteBasePath(room);
  const rootId = openThreadId(pathname);
  const threadRoot = rootId === undefined ? undefined : messages.find(({ id }) => id === rootId);
  const [last, setLast] = useState({ roomPath, root: threadRoot });
  const root = threadRoot ?? (last.roomPath === roomPath ? last.root : undefined);
  if (last.roomPath !== roomPath || !isAlike(last.root, root)) setLast({ roomPath, root });
  const isClosing = root !== undefined && !threadRoot;
  useEffect(() => {
    if (!isClosing) return undefined;
    const timer = setTimeout(() => setLast({ roomPath, root: undefined }), THREAD_CLOSE_HOLD_MS);
    return () => clearTimeout(timer);
  }, [isClosing, roomPath]);

  const hasRoomBeside = useMediaQuery('(min-width: 75rem)');

  const openThread = (message: Pick<TimelineMessage, 'id'>, focus = false): void => {
    const threadState: ThreadRouteState = { threadAutoFocus: focus };
    if (room) void navigate(buildRoutePath({ ...room, threadRoot: message.id }), { state: threadState });
  };
  return {
    threadRoot,
    /** The same until the panel has slid out. */
    lastThreadRoot: root,
    /** The panel takes the place of the conversation, where it otherwise stands beside it. */
    expanded,
    setExpanded,
    /** The panel hides the conversation. */
    isCovering: threadRoot !== undefined && (expanded || !hasRoomBeside),
    /** For the column of the conversation. */
    chatColumnClass: threadRoot && expanded ? `${CHAT_COLUMN} ${COVERED_CHAT_COLUMN}` : CHAT_COLUMN,
    autoFocus: (state as ThreadRouteState | null)?.threadAutoFocus === true,
    openThread,
    onOpenThread: (message: Pick<TimelineMessage, 'id'>) => openThread(message, true),
    closeThread: (): void => {
      if (!roomPath || rootId === undefined) return;
      setExpanded(false);
      void navigate(roomPath);
    },
  };
}

const CHAT_COLUMN = 'thread:transition-[flex-grow,opacity] thread:duration-300 thread:ease-out';
const COVERED_CHAT_COLUMN = 'thread:pointer-events-none thread:grow-0 thread:overflow-hidden thread:opacity-0';

/** A stand-in for a message that isn't loaded can be another object each time. */
const isAlike = (a: TimelineMessage | undefined, b: TimelineMessage | undefined): boolean =>
  a?.id === b?.id && a?.pubkey === b?.pubkey && a?.content === b?.content;

function openThreadId(pathname: string): string | undefined {
  const route = parseRoutePath(pathname);
  return route && route.kind !== 'dm' && !route.pane ? route.threadRoot : undefined;
}
