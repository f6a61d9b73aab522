import { useState, useSyncExternalStore } from 'react';

/** Whether the query matches now; false where there is no window. */
export function useMediaQuery(query: string): boolean {
  // Asked for once: to parse a query takes longer than to draw what depends on it.
  const [list] = useState(() => (typeof matchMedia === 'undefined' ? undefined : matchMedia(query)));
  const subscribe = (onChange: () => void) => {
    list?.addEventListener('change', onChange);
    return () => list?.removeEventListener('change', onChange);
  };
  return useSyncExternalStore(
    subscribe,
    () => list?.matches ?? false,
    () => false,
  );
}

/** A window as narrow as a phone. */
export const useIsMobile = (): boolean => useMediaQuery('(max-width: 767px)');
/** Wide enough for the channel list beside the conversation. */
export const useIsDesktop = (): boolean => useMediaQuery('(min-width: 900px)');
/** The first pointer is a finger. */
export const useIsCoarsePointer = (): boolean => useMediaQuery('(pointer: coarse)');
