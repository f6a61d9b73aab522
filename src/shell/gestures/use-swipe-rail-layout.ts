import { useMediaQuery } from './use-media-query.ts';

/**
 * The media query of the `swipes:` variant: touch devices, and windows too narrow for a conversation beside a column.
 */
const SWIPES = '((pointer: coarse) and (max-width: 56.24rem)) or (max-width: 47.99rem)';

/** Whether pages cover their list, so that they are swiped aside or closed by a button in their header. */
export const useSwipeRailLayout = (): boolean => useMediaQuery(SWIPES);

export const isSwipeRailLayout = (): boolean => matchMedia(SWIPES).matches;
