import { useEffect, useState } from 'react';
import { isServerThere } from './stale-build.ts';

const PATIENCE_MS = 500;

/** For what stands in the place of code that is on its way: true when it can't come for want of a network. */
export function useIsServerAway(): boolean {
  const [isAway, setAway] = useState(false);
  useEffect(() => {
    let isOver = false;
    const timer = setTimeout(() => {
      void isServerThere().then((isThere) => isThere || isOver || setAway(true));
    }, PATIENCE_MS);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, []);
  return isAway;
}
