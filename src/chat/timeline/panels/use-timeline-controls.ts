import { useLayoutEffect, useRef, useState } from 'react';
import { buildRoutePath, parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import type { TimelineHandle, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useMessageFocus, type MessageFocusOptions } from '../list/page/use-message-focus.ts';

export interface TimelineControlsOptions
  extends
    Pick<TimelineTransport, 'messages' | 'isLoading' | 'hasMore' | 'loadOlder'>,
    Pick<MessageFocusOptions, 'enabled' | 'messageId' | 'scope'> {
  /** Identifies the chat. A new chat has no active message. */
  readonly resetKey?: string | undefined;
}

/**
 * Scrolls to messages of a chat. Those that aren't loaded are named in the URL, which makes the timeline look for them.
 */
export function useTimelineControls({
  enabled = true,
  resetKey,
  scope = 'timeline',
  ...list
}: TimelineControlsOptions) {
  const { hash, pathname, search } = useLocation();
  const navigate = useNavigate();
  const timelineRef = useRef<TimelineHandle>(null);
  const scrollTo = (id: string) => timelineRef.current?.scrollToMessage(id, true) ?? false;
  const clearMessageFocus = useMessageFocus({ ...list, enabled, scope, scrollTo });

  // Every row receives `jumpToMessage`, so it must stay the same when the URL changes.
  const findElsewhere = useRef<(id: string) => void>(() => {});
  useLayoutEffect(() => {
    findElsewhere.current = (id) => {
      // A thread has all its messages loaded.
      const route = enabled && scope === 'timeline' ? parseRoutePath(pathname) : null;
      if (!route) return;
      // With a thread in the URL, the message would be looked for in that thread.
      const place = { ...route, threadRoot: undefined, messageId: id };
      void navigate(buildRoutePath(place) + search + hash, { replace: true });
    };
  });
  const [jumpToMessage] = useState(() => (id: string) => {
    if (timelineRef.current && !timelineRef.current.scrollToMessage(id)) findElsewhere.current(id);
  });

  const [active, setActive] = useState<{ readonly resetKey: string | undefined; readonly id?: string }>({ resetKey });
  return {
    /** Pass this to the timeline's `handleRef`. */
    timelineRef,
    jumpToMessage,
    /** Removes the message from the URL without scrolling. */
    clearMessageFocus,
    pinToPresent: (): void => {
      timelineRef.current?.pinToBottom();
      clearMessageFocus();
    },
    /** The message whose actions are open. */
    activeId: active.resetKey === resetKey ? active.id : undefined,
    toggleActive: (id: string): void =>
      setActive((current) => (current.resetKey === resetKey && current.id === id ? { resetKey } : { resetKey, id })),
  };
}
