import { useIsCoarsePointer, useMediaQuery } from './use-media-query.ts';

/** On phones a page lies over its list and is swiped aside. */
export function useSwipeRailLayout(): boolean {
  const coarse = useIsCoarsePointer();
  const narrow = useMediaQuery('(max-width: 899px)');
  return coarse && narrow;
}
