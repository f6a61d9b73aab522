import { createContext } from 'react';

/** True in a navigation column of which only the icons are left: its rows then need tooltips. */
export const OnlyIconsContext = createContext(false);
