'use no memo';

import { useMemo, useSyncExternalStore } from 'react';
import { useTextScale } from '../theme/text-scale.ts';

/** Whether the query matches; false without a window. */
export function useMediaQuery(query: string): boolean {
  // Memoised because parsing a query takes longer than rendering what depends on it.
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

/** The window is as narrow as a phone. */
export const useIsMobile = (): boolean => useMediaQuery('(max-width: 767px)');
/**
 * Wide enough for a conversation between the channel list and the member list, whose widths grow with the text size.
 */
export const useIsDesktop = (): boolean => useMediaQuery(`(min-width: ${56.25 * useTextScale()}rem)`);

/** The primary pointer is a finger. */
export const useIsCoarsePointer = (): boolean => useMediaQuery('(pointer: coarse)');
