import { createContext } from 'react';
import type { CurrentUser } from '../contracts/account.ts';

/** Who publishes. The program's start fills it, since accounts stand above this folder. */
export const CurrentUserContext = createContext<CurrentUser>({ users: [] });
