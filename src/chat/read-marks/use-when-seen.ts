import { useContext, useEffect, useEffectEvent } from 'react';
import { CoverDepthContext, isBeneathCover, useIsCovered } from '#src/shell/gestures/covers.ts';

/**
 * Calls `action` while the page is visible: initially, whenever `occasion` changes, and each time the user returns to
 * it, from another tab or after an overlay has closed.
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
