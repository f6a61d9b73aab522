import { useRef } from 'react';
import { useLocation } from 'react-router';
import { useStableNavigate } from '#src/shell/routes/navigation.ts';
import { buildRoutePath, parseRoutePath } from '#src/shell/routes/route-path.ts';
import type { TimelineHandle, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useMessageFocus } from '#src/chat/timeline/list/page/use-message-focus.ts';

/** Leads to messages: to those that are loaded by scrolling, to all others by their address, which loads them. */
export function useMessageJumps({ hasMore, isLoading, loadOlder, messages }: TimelineTransport) {
  const { hash, pathname, search } = useLocation();
  const navigate = useStableNavigate();
  const timeline = useRef<TimelineHandle>(null);
  const scrollTo = (id: string) => timeline.current?.scrollToMessage(id, true) === true;
  const clearFocus = useMessageFocus({ messages, isLoading, hasMore, loadOlder, scrollTo });
  return {
    timeline,
    /** Takes the message out of the address; the list stays where it is. */
    clearFocus,
    jumpToMessage: (id: string) => {
      const route = scrollTo(id) ? null : parseRoutePath(pathname);
      // Beside an open thread the address is the thread's.
      if (!route || (route.kind !== 'dm' && route.threadRoot !== undefined)) return;
      void navigate(buildRoutePath({ ...route, messageId: id }) + search + hash, { replace: true });
    },
  };
}
