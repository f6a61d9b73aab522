import { useMediaQuery } from './use-media-query.ts';

/** As `swipes:` in the styles: what a finger holds, and any window where two columns would leave a conversation no room. */
const SWIPES = '((pointer: coarse) and (max-width: 56.24rem)) or (max-width: 47.99rem)';

/** Where a page lies over its list: it is swiped aside, or left by the button in its header. */
export const useSwipeRailLayout = (): boolean => useMediaQuery(SWIPES);

export const isSwipeRailLayout = (): boolean => matchMedia(SWIPES).matches;
