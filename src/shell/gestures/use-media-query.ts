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
/** Wide enough for a conversation between the lists of channels and members, which grow with their text. */
export function useIsDesktop(): boolean {
  'use no memo'; // The compiler would read the text size only once.

  const textScale = Number(document.documentElement.style.getPropertyValue('--font-scale')) || 1;
  return useMediaQuery(`(min-width: ${56.25 * textScale}rem)`);
}

/** The first pointer is a finger. */
export const useIsCoarsePointer = (): boolean => useMediaQuery('(pointer: coarse)');
