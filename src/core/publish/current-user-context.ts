import { createContext } from 'react';
import type { CurrentUser } from '../contracts/account.ts';

/** The signed-in account. It is provided at start-up, because the accounts folder is above this one. */
export const CurrentUserContext = createContext<CurrentUser>({ users: [] });
