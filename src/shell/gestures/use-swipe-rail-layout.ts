import { useIsCoarsePointer, useMediaQuery } from './use-media-query.ts';

const NARROW = '(max-width: 899px)';

/** On phones a page lies over its list and is swiped aside. */
export function useSwipeRailLayout(): boolean {
  const coarse = useIsCoarsePointer();
  const narrow = useMediaQuery(NARROW);
  return coarse && narrow;
}

export const isSwipeRailLayout = (): boolean => matchMedia('(pointer: coarse)').matches && matchMedia(NARROW).matches;
