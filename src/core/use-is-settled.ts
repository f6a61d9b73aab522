import { useEffect, useState } from 'react';
import { steadyMs } from './clock.ts';

/** Relays get more important requests when a page has just been opened, and many limit the requests per minute. */
const SETTLED_MS = 65_000;

/** Whether the page has been open for a while, so that less important work can start. */
export function useIsSettled(): boolean {
  const [isSettled, setIsSettled] = useState(() => steadyMs() >= SETTLED_MS);
  useEffect(() => {
    const timer = setTimeout(() => setIsSettled(true), Math.max(0, SETTLED_MS - steadyMs()));
    return () => clearTimeout(timer);
  }, []);
  return isSettled;
}
