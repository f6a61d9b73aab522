import { useContext, useEffect, useEffectEvent } from 'react';
import { CoverDepthContext, isBeneathCover, useIsCovered } from '#src/shell/gestures/covers.ts';

/**
 * Calls back while somebody can see the page: at first, whenever `occasion` changes, and on each return to it, from another
 * tab, or once nothing hides it any more.
 */
export function useWhenSeen(occasion: unknown, action: () => void): void {
  const isCovered = useIsCovered();
  const depth = useContext(CoverDepthContext);
  const act = useEffectEvent(() => {
    if (!isCovered && !isBeneathCover(depth) && document.visibilityState === 'visible') action();
  });
  useEffect(() => {
    act();
    const onChange = () => act();
    document.addEventListener('visibilitychange', onChange);
    return () => document.removeEventListener('visibilitychange', onChange);
  }, [occasion, isCovered]);
}
