import { useEffect, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';

const MAX_DELAY_MS = 2 ** 31 - 1;

/** The time by the relays' clock, in milliseconds, renewed when `delayAt` says so; it names no delay when nothing more changes. */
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
