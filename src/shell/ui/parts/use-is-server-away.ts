import { useEffect, useState } from 'react';
import { isServerThere } from './stale-build.ts';

const PATIENCE_MS = 500;

/** For placeholders of code that is still loading: true if the server can't be reached. */
export function useIsServerAway(): boolean {
  const [isAway, setAway] = useState(false);
  useEffect(() => {
    let isCancelled = false;
    const timer = setTimeout(() => {
      void isServerThere().then((isThere) => isThere || isCancelled || setAway(true));
    }, PATIENCE_MS);
    return () => {
      isCancelled = true;
      clearTimeout(timer);
    };
  }, []);
  return isAway;
}
