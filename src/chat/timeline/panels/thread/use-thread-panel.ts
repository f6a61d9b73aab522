import { useEffect, useState } from 'react';
import { useMediaQuery } from '#src/shell/gestures/use-media-query.ts';
import { buildRouteBasePath } from '#src/shell/routes/route-functions.ts';
import { buildRoutePath, parseRoutePath, type TavrineRoute, type Nip29Route } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/** How long the panel takes to slide out; its content stays mounted meanwhile. */
const THREAD_CLOSE_HOLD_MS = 200;

/** The history state of the navigation that opened a thread. */
export interface ThreadRouteState {
  readonly threadAutoFocus?: boolean;
}

export interface ThreadPanelOptions {
  /** The conversation's route, without a thread or message. */
  readonly room: TavrineRoute | Nip29Route | undefined;
  /** The messages among which the thread's root is looked up. */
  readonly messages: readonly TimelineMessage[];
}

export type ThreadPanelState = ReturnType<typeof useThreadPanel>;

/** The open thread of a conversation, according to the URL. */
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
    /** Keeps its value until the panel has slid out. */
    lastThreadRoot: root,
    /** The panel replaces the conversation instead of being beside it. */
    expanded,
    setExpanded,
    /** The panel covers the conversation. */
    isCovering: threadRoot !== undefined && (expanded || !hasRoomBeside),
    /** The classes of the conversation's column. */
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

/** Placeholders for messages that aren't loaded can be new objects each time. */
const isAlike = (a: TimelineMessage | undefined, b: TimelineMessage | undefined): boolean =>
  a?.id === b?.id && a?.pubkey === b?.pubkey && a?.content === b?.content;

function openThreadId(pathname: string): string | undefined {
  const route = parseRoutePath(pathname);
  return route && route.kind !== 'dm' && !route.pane ? route.threadRoot : undefined;
}
