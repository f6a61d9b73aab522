import { useEffect, useRef } from 'react';
import { deviceMs } from '#src/core/clock.ts';
import { hasSentSince, TYPING_WINDOW_MS, type SentMessage } from './typing-rules.ts';

/**
 * Asked before each signal: true once in the time that a signal lasts, and at once again after a message of one's own,
 * which has ended the last one for everybody.
 */
export function useTypingThrottle(messages: readonly SentMessage[], self: string | undefined): () => boolean {
  const lastSignalMs = useRef(0);
  useEffect(() => {
    if (self && hasSentSince(lastSignalMs.current, messages, self)) lastSignalMs.current = 0;
  }, [messages, self]);
  return () => {
    if (deviceMs() - lastSignalMs.current < TYPING_WINDOW_MS) return false;
    lastSignalMs.current = deviceMs();
    return true;
  };
}
