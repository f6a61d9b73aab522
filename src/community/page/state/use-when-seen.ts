import { useEffect, useEffectEvent } from 'react';

/** Calls back while somebody can see the page: at first, whenever `occasion` changes, and on each return to its tab. */
export function useWhenSeen(occasion: unknown, action: () => void): void {
  const act = useEffectEvent(() => {
    if (document.visibilityState === 'visible') action();
  });
  useEffect(() => {
    act();
    const onChange = () => act();
    document.addEventListener('visibilitychange', onChange);
    return () => document.removeEventListener('visibilitychange', onChange);
  }, [occasion]);
}
