import { useEffect, useRef } from 'react';
import { nowMs, steadyMs } from '#src/core/clock.ts';
import { hasSentSince, TYPING_WINDOW_MS, type SentMessage } from './typing-rules.ts';

/**
 * Returns a function to call before sending a signal. It returns true once per signal duration, and immediately after
 * an own message, because that has ended the last signal for everyone. Switching to another `place` also allows a
 * signal immediately.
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
