'use no memo';

import { useMemo, useSyncExternalStore } from 'react';
import { useTextScale } from '../theme/text-scale.ts';

/** Whether the query matches now; false where there is no window. */
export function useMediaQuery(query: string): boolean {
  // To parse a query takes longer than to draw what depends on it.
  const [subscribe, matches] = useMemo(() => {
    const list = typeof matchMedia === 'undefined' ? undefined : matchMedia(query);
    const listen = (onChange: () => void) => {
      list?.addEventListener('change', onChange);
      return () => list?.removeEventListener('change', onChange);
    };
    return [listen, () => list?.matches ?? false];
  }, [query]);
  return useSyncExternalStore(subscribe, matches);
}

/** A window as narrow as a phone. */
export const useIsMobile = (): boolean => useMediaQuery('(max-width: 767px)');
/** Wide enough for a conversation between the lists of channels and members, which grow with their text. */
export const useIsDesktop = (): boolean => useMediaQuery(`(min-width: ${56.25 * useTextScale()}rem)`);

/** The first pointer is a finger. */
export const useIsCoarsePointer = (): boolean => useMediaQuery('(pointer: coarse)');
