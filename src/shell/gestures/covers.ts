// What lies over the page and hides it, so that nobody reads what is there: a picture in full size, the members on a phone.
import { createContext, useContext, useLayoutEffect, useSyncExternalStore } from 'react';
import { Listeners } from '#src/core/listeners.ts';
import { ProfileOverlayContext, useIsSettingsOverlayOpen } from '../routes/overlays.ts';
import { PaneCoveredContext } from './pane-covered.ts';

/** How many covers the place lies above. A cover can hold a conversation itself, as a thread does. */
export const CoverDepthContext = createContext(0);

let covers = 0;
const changes = new Listeners();

/** For a component that hides the page. Resolves what it shows, which stands above it. */
export function useCover(isCovering = true): number {
  // Before the effects of what is hidden, which ask whether it is.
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

/** Whether something hides this place: a list that pushed it aside, or what has opened over the page. */
export function useIsCovered(): boolean {
  const isAside = useContext(PaneCoveredContext);
  const hasSettings = useIsSettingsOverlayOpen();
  const hasProfile = useContext(ProfileOverlayContext).pubkey !== undefined;
  const depth = useContext(CoverDepthContext);
  const isBeneath = useSyncExternalStore(subscribe, () => isBeneathCover(depth));
  return isAside || hasSettings || hasProfile || isBeneath;
}

/** The same of covers alone, for effects: one that has opened in this very drawing counts already. */
export const isBeneathCover = (depth: number): boolean => covers > depth;

const subscribe = (listener: () => void) => changes.subscribe(listener);
