import { useEffect, useEffectEvent, useRef } from 'react';
import { useLocation } from 'react-router';
import { useStableNavigate } from '#src/shell/routes/navigation.ts';
import { buildRoutePath, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import type { TimelineHandle, TimelineTransport } from '#src/chat/timeline/fold/types.ts';

/** Leads to messages: to those that are loaded by scrolling, to all others by their address, which loads them. */
export function useMessageJumps(route: TavrineRoute, { isLoading, messages }: TimelineTransport) {
  const { key: visit } = useLocation();
  const navigate = useStableNavigate();
  const timeline = useRef<TimelineHandle>(null);
  const { messageId } = route;

  const isThere = !isLoading && messages.some(({ id }) => id === messageId);
  const scroll = useEffectEvent(() => {
    if (messageId) timeline.current?.scrollToMessage(messageId, true);
  });
  // Once a visit: whoever scrolls on from there isn't brought back.
  useEffect(() => {
    if (!isThere) return undefined;
    const frame = requestAnimationFrame(scroll);
    return () => cancelAnimationFrame(frame);
  }, [visit, messageId, isThere]);

  const go = (id: string | undefined) =>
    void navigate(buildRoutePath({ ...route, threadRoot: undefined, messageId: id }), { replace: true });
  return {
    timeline,
    jumpToMessage: (id: string) => {
      if (!timeline.current?.scrollToMessage(id, true)) go(id);
    },
    /** Takes the message out of the address; the list stays where it is. */
    clearFocus: () => {
      if (messageId) go(undefined);
    },
  };
}
