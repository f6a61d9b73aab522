import { createContext } from 'react';

/** True inside a pane that is pushed aside, whose content therefore isn't being read. */
export const PaneCoveredContext = createContext(false);
