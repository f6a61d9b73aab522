import { useSyncExternalStore } from 'react';

/** Whether the query matches now; false where there is no window. */
export function useMediaQuery(query: string): boolean {
  const subscribe = (onChange: () => void) => {
    const list = matchMedia(query);
    list.addEventListener('change', onChange);
    return () => list.removeEventListener('change', onChange);
  };
  return useSyncExternalStore(
    subscribe,
    () => matchMedia(query).matches,
    () => false,
  );
}

/** A window as narrow as a phone. */
export const useIsMobile = (): boolean => useMediaQuery('(max-width: 767px)');
/** Wide enough for the channel list beside the conversation. */
export const useIsDesktop = (): boolean => useMediaQuery('(min-width: 900px)');
/** The first pointer is a finger. */
export const useIsCoarsePointer = (): boolean => useMediaQuery('(pointer: coarse)');
