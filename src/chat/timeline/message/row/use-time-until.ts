import { useEffect, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';

const MAX_DELAY_MS = 2 ** 31 - 1;

/**
 * The relays' time in milliseconds, updated after the delay that `delayAt` returns; `undefined` means that no update is
 * needed any more.
 */
export function useTimeUntil(delayAt: (timeMs: number) => number | undefined): number {
  const [timeMs, setTimeMs] = useState(nowMs);
  const delayMs = delayAt(timeMs);
  useEffect(() => {
    if (delayMs === undefined) return undefined;
    const timer = setTimeout(() => setTimeMs(nowMs()), Math.min(delayMs, MAX_DELAY_MS));
    return () => clearTimeout(timer);
  }, [timeMs, delayMs]);
  return timeMs;
}
