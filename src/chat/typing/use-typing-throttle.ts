import { useEffect, useRef } from 'react';
import { nowMs, steadyMs } from '#src/core/clock.ts';
import { hasSentSince, TYPING_WINDOW_MS, type SentMessage } from './typing-rules.ts';

/**
 * Asked before each signal: true once in the time that a signal lasts, and at once again after a message of one's own,
 * which has ended the last one for everybody. A view that goes on to another `place` signals there at once.
 */
export function useTypingThrottle(
  messages: readonly SentMessage[],
  self: string | undefined,
  place?: string,
): () => boolean {
  const lastSignal = useRef<{ readonly atMs: number; readonly steadyMs: number; readonly place?: string }>(undefined);
  useEffect(() => {
    if (self && hasSentSince(lastSignal.current?.atMs ?? 0, messages, self)) lastSignal.current = undefined;
  }, [messages, self]);
  return () => {
    const last = lastSignal.current;
    if (last && last.place === place && steadyMs() - last.steadyMs < TYPING_WINDOW_MS) return false;
    lastSignal.current = { atMs: nowMs(), steadyMs: steadyMs(), place };
    return true;
  };
}
