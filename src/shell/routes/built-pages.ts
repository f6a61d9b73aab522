import { createContext } from 'react';

/** Whether there is a page at this address yet: what leads to others is left out. The layout fills it. */
export const HasPageContext = createContext<(address: string) => boolean>(() => true);
