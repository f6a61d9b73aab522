// The messages that panes show now, for whoever knows a row of theirs only by its id.
import { useEffect } from 'react';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

const lists = new Set<readonly TimelineMessage[]>();

export function useShownMessages(messages: readonly TimelineMessage[]): void {
  useEffect(() => {
    lists.add(messages);
    return () => void lists.delete(messages);
  }, [messages]);
}

/** All of them, each once. */
export const shownMessages = (): ReadonlyMap<string, TimelineMessage> =>
  new Map([...lists].flatMap((messages) => messages.map((message) => [message.id, message])));
