'use no memo';

import { createContext, useContext, type ReactNode } from 'react';

/** Marks shown after the names of people with a role in the current place. Without a provider there are none. */
export const PersonMarkContext = createContext<(pubkey: string) => ReactNode>(() => null);

export const PersonMark = ({ pubkey }: { readonly pubkey: string }) => useContext(PersonMarkContext)(pubkey);
