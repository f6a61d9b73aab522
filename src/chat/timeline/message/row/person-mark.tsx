'use no memo';

import { createContext, useContext, type ReactNode } from 'react';

/** What a place shows behind the names of those who run it. Elsewhere nobody has a mark. */
export const PersonMarkContext = createContext<(pubkey: string) => ReactNode>(() => null);

export const PersonMark = ({ pubkey }: { readonly pubkey: string }) => useContext(PersonMarkContext)(pubkey);
