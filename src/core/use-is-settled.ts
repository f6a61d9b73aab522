import { useEffect, useState } from 'react';
import { steadyMs } from './clock.ts';

/** Relays get more important requests when a page has just been opened, and many limit the requests per minute. */
const SETTLED_MS = 65_000;

/** Whether the page has been open for a while, by default about a minute, so that less important work can start. */
export function useIsSettled(afterMs = SETTLED_MS): boolean {
  const [isSettled, setIsSettled] = useState(() => steadyMs() >= afterMs);
  useEffect(() => {
    const timer = setTimeout(() => setIsSettled(true), Math.max(0, afterMs - steadyMs()));
    return () => clearTimeout(timer);
  }, [afterMs]);
  return isSettled;
}
