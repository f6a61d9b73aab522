import { useEffect, useRef } from 'react';
import { nowMs, steadyMs } from '#src/core/clock.ts';
import { hasSentSince, TYPING_WINDOW_MS, type SentMessage } from './typing-rules.ts';

/**
 * Asked before each signal: true once in the time that a signal lasts, and at once again after a message of one's own,
 * which has ended the last one for everybody.
 */
export function useTypingThrottle(messages: readonly SentMessage[], self: string | undefined): () => boolean {
  const lastSignal = useRef<{ readonly atMs: number; readonly steadyMs: number }>(undefined);
  useEffect(() => {
    if (self && hasSentSince(lastSignal.current?.atMs ?? 0, messages, self)) lastSignal.current = undefined;
  }, [messages, self]);
  return () => {
    if (lastSignal.current && steadyMs() - lastSignal.current.steadyMs < TYPING_WINDOW_MS) return false;
    lastSignal.current = { atMs: nowMs(), steadyMs: steadyMs() };
    return true;
  };
}
