// The messages currently shown in any pane, for code that only knows the id of a row.
import { useEffect } from 'react';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

const lists = new Set<readonly TimelineMessage[]>();

export function useShownMessages(messages: readonly TimelineMessage[]): void {
  useEffect(() => {
    lists.add(messages);
    return () => void lists.delete(messages);
  }, [messages]);
}

/** All of them, without duplicates. */
export const shownMessages = (): ReadonlyMap<string, TimelineMessage> =>
  new Map([...lists].flatMap((messages) => messages.map((message) => [message.id, message])));
