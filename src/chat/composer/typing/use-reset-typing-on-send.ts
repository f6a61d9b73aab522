import { useEffect, type RefObject } from 'react';
import { hasSentSince, type SentMessage } from './typing-rules.ts';

/** After a message of one's own the next letter signals again at once. `lastSignalMs` is 0 while none has been sent. */
export function useResetTypingOnSend(
  lastSignalMs: RefObject<number>,
  messages: readonly SentMessage[],
  self: string | undefined,
): void {
  useEffect(() => {
    if (self && hasSentSince(lastSignalMs.current, messages, self)) lastSignalMs.current = 0;
  }, [lastSignalMs, messages, self]);
}
