import { useRef } from 'react';
import { useStableNavigate } from '#src/shell/routes/navigation.ts';
import { buildRoutePath, parseRoutePath } from '#src/shell/routes/route-path.ts';
import type { TimelineHandle, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useMessageFocus } from '#src/chat/timeline/list/page/use-message-focus.ts';

/** Leads to messages: to those that are loaded by scrolling, to all others by their address, which loads them. */
export function useMessageJumps({ hasMore, isLoading, loadOlder, messages }: TimelineTransport) {
  const navigate = useStableNavigate();
  const timeline = useRef<TimelineHandle>(null);
  const scrollTo = (id: string) => timeline.current?.scrollToMessage(id, true) === true;
  const clearFocus = useMessageFocus({ messages, isLoading, hasMore, loadOlder, scrollTo });
  return {
    timeline,
    /** Takes the message out of the address; the list stays where it is. */
    clearFocus,
    jumpToMessage: (id: string) => {
      const { hash, pathname, search } = window.location;
      const route = scrollTo(id) ? null : parseRoutePath(pathname);
      const isThread = route !== null && route.kind !== 'dm' && route.threadRoot !== undefined;
      if (route && !isThread) void navigate(buildRoutePath({ ...route, messageId: id }) + search + hash, { replace: true });
    },
  };
}
