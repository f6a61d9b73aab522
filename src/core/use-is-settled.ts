import { useEffect, useState } from 'react';
import { steadyMs } from './clock.ts';

/** Whoever has just come has better questions for the relays, and many of these count them by the minute. */
const SETTLED_MS = 65_000;

/** Whether the page has been open for a while: time for what can wait. */
export function useIsSettled(): boolean {
  const [isSettled, setIsSettled] = useState(() => steadyMs() >= SETTLED_MS);
  useEffect(() => {
    const timer = setTimeout(() => setIsSettled(true), Math.max(0, SETTLED_MS - steadyMs()));
    return () => clearTimeout(timer);
  }, []);
  return isSettled;
}
