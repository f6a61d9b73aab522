import { useLayoutEffect, useRef, useState } from 'react';
import { buildRoutePath, parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import type { TimelineHandle, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useMessageFocus, type MessageFocusOptions } from '../list/page/use-message-focus.ts';

export interface TimelineControlsOptions
  extends
    Pick<TimelineTransport, 'messages' | 'isLoading' | 'hasMore' | 'loadOlder'>,
    Pick<MessageFocusOptions, 'enabled' | 'messageId' | 'scope'> {
  /** Names the chat; another one has no active message yet. */
  readonly resetKey?: string | undefined;
}

/** Leads a chat view's timeline to messages: to those that are there by scrolling, to all others by their address. */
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

  // Every row holds this function: it stays the same wherever the address leads.
  const findElsewhere = useRef<(id: string) => void>(() => {});
  useLayoutEffect(() => {
    findElsewhere.current = (id) => {
      // A thread has all its messages.
      const route = enabled && scope === 'timeline' ? parseRoutePath(pathname) : null;
      if (!route) return;
      // With a thread in it the address would name a message of that thread.
      const place = { ...route, threadRoot: undefined, messageId: id };
      void navigate(buildRoutePath(place) + search + hash, { replace: true });
    };
  });
  const [jumpToMessage] = useState(() => (id: string) => {
    if (timelineRef.current && !timelineRef.current.scrollToMessage(id)) findElsewhere.current(id);
  });

  const [active, setActive] = useState<{ readonly resetKey: string | undefined; readonly id?: string }>({ resetKey });
  return {
    /** For the timeline's `handleRef`. */
    timelineRef,
    jumpToMessage,
    /** Takes the message out of the address; the list stays where it is. */
    clearMessageFocus,
    pinToPresent: (): void => {
      timelineRef.current?.pinToBottom();
      clearMessageFocus();
    },
    /** The message that is being acted on. */
    activeId: active.resetKey === resetKey ? active.id : undefined,
    toggleActive: (id: string): void =>
      setActive((current) => (current.resetKey === resetKey && current.id === id ? { resetKey } : { resetKey, id })),
  };
}
