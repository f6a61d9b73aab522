import { createContext } from 'react';

/** True in a navigation column that is collapsed to its icons, whose rows then need tooltips. */
export const OnlyIconsContext = createContext(false);
