// Keeps track of overlays that hide the page, such as an image in full size or the member list on a phone, so that
// hidden messages don't count as read.
import { createContext, useContext, useLayoutEffect, useSyncExternalStore } from 'react';
import { Listeners } from '#src/core/listeners.ts';
import { ProfileOverlayContext, useIsSettingsOverlayOpen } from '../routes/overlays.ts';
import { PaneCoveredContext } from './pane-covered.ts';

/** The number of covers below the current component. A cover can itself contain a conversation, as a thread does. */
export const CoverDepthContext = createContext(0);

let covers = 0;
const changes = new Listeners();

/**
 * For components that hide the page. Returns the value of `CoverDepthContext` for their content, which is above the
 * cover.
 */
export function useCover(isCovering = true): number {
  // A layout effect, so that it runs before the effects of hidden components, which check whether they are covered.
  useLayoutEffect(() => {
    if (!isCovering) return undefined;
    covers++;
    changes.notify();
    return () => {
      covers--;
      changes.notify();
    };
  }, [isCovering]);
  return useContext(CoverDepthContext) + (isCovering ? 1 : 0);
}

/** Whether this component is hidden, by a list that pushed it aside or by an overlay. */
export function useIsCovered(): boolean {
  const isAside = useContext(PaneCoveredContext);
  const hasSettings = useIsSettingsOverlayOpen();
  const hasProfile = useContext(ProfileOverlayContext).pubkey !== undefined;
  const depth = useContext(CoverDepthContext);
  const isBeneath = useSyncExternalStore(subscribe, () => isBeneathCover(depth));
  return isAside || hasSettings || hasProfile || isBeneath;
}

/** The same check for covers only, for use in effects: includes covers that were mounted in the same render. */
export const isBeneathCover = (depth: number): boolean => covers > depth;

const subscribe = (listener: () => void) => changes.subscribe(listener);
