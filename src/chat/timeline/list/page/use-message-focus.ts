import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { stripRouteMessage } from '#src/shell/routes/route-functions.ts';
import { buildRoutePath, parseRoutePath, type AppRoute } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';

const MAX_FOCUS_PAGES = 8;
const MAX_FOCUS_FRAMES = 4;

export interface MessageFocusOptions {
  readonly messages: readonly { readonly id: string }[];
  readonly isLoading: boolean;
  readonly hasMore?: boolean | undefined;
  readonly loadOlder?: (() => Promise<unknown>) | undefined;
  /** Returns false if the message couldn't be shown. */
  readonly scrollTo: (id: string) => boolean;
  /** Threads show the messages of threads, and the timeline shows all others. */
  readonly scope?: 'timeline' | 'thread';
  readonly enabled?: boolean;
  /** A message to look for that the URL can't name. */
  readonly messageId?: string | undefined;
}

/** The search for one visit to a URL. */
interface Search {
  readonly visit: string;
  readonly target: string | undefined;
  pages: number;
  frames: number;
  /** Waiting for a page of messages or for the next frame. */
  isWaiting: boolean;
  isDone: boolean;
}

/**
 * Scrolls to the message named in the URL, and loads older messages if necessary. If it can't be found, it is removed
 * from the URL. The returned function removes it too.
 */
export function useMessageFocus(options: MessageFocusOptions): () => void {
  const { enabled = true, hasMore = false, isLoading, loadOlder, messages, scope = 'timeline', scrollTo } = options;
  const { hash, key: visit, pathname, search: query } = useLocation();
  const navigate = useNavigate();
  const route = parseRoutePath(pathname);
  const named = route && isThreadRoute(route) === (scope === 'thread') ? route.messageId : undefined;
  const target = named ?? options.messageId;
  const search = useRef<Search>(undefined);
  const [round, setRound] = useState(0);

  // The caller may have waited for something while the user navigated to another page.
  const shownVisit = useRef<string>(undefined);
  useEffect(() => {
    shownVisit.current = visit;
    return () => {
      shownVisit.current = undefined;
    };
  }, [visit]);
  const clear = () => {
    if (route?.messageId && shownVisit.current === visit)
      void navigate(buildRoutePath(stripRouteMessage(route)) + query + hash, { replace: true });
  };
  const advance = useEffectEvent(() => {
    if (search.current?.visit !== visit || search.current.target !== target) {
      search.current = { visit, target, pages: 0, frames: 0, isWaiting: false, isDone: false };
    }
    const attempt = search.current;
    if (!target || !enabled || isLoading || attempt.isWaiting || attempt.isDone) return;
    const advanceAgain = () => {
      attempt.isWaiting = false;
      setRound((count) => count + 1);
    };
    const isListed = messages.some(({ id }) => id === target);
    if (isListed && scrollTo(target)) {
      attempt.isDone = true;
    } else if (isListed && attempt.frames < MAX_FOCUS_FRAMES) {
      attempt.frames++;
      attempt.isWaiting = true;
      requestAnimationFrame(advanceAgain);
    } else if (!isListed && hasMore && loadOlder && attempt.pages < MAX_FOCUS_PAGES) {
      attempt.pages++;
      attempt.isWaiting = true;
      // Loaded messages are rendered in the next frame. A failed page adds none.
      const settled = () => void requestAnimationFrame(advanceAgain);
      loadOlder().then(settled, settled);
    } else {
      attempt.isDone = true;
      clear();
    }
  });
  useEffect(() => advance(), [visit, target, enabled, isLoading, messages, hasMore, round]);
  return clear;
}

const isThreadRoute = (route: AppRoute): boolean => route.kind !== 'dm' && route.threadRoot !== undefined;
