import { createContext } from 'react';

/** True inside a pane that is pushed aside, so that what it shows is not being read. */
export const PaneCoveredContext = createContext(false);
