import { useContext, useEffect, useEffectEvent } from 'react';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import { useIsSettingsOverlayOpen } from '#src/shell/routes/overlays.ts';

/**
 * Calls back while somebody can see the page: at first, whenever `occasion` changes, and on each return to it, from another
 * tab, from the settings, or from a list that had pushed it aside.
 */
export function useWhenSeen(occasion: unknown, action: () => void): void {
  const isAside = useContext(PaneCoveredContext);
  const isCovered = useIsSettingsOverlayOpen() || isAside;
  const act = useEffectEvent(() => {
    if (!isCovered && document.visibilityState === 'visible') action();
  });
  useEffect(() => {
    act();
    const onChange = () => act();
    document.addEventListener('visibilitychange', onChange);
    return () => document.removeEventListener('visibilitychange', onChange);
  }, [occasion, isCovered]);
}
