import { createContext } from 'react';

/** Whom the signed-in account follows, as public keys. Accounts know it and fill this in. */
export const FollowedPeopleContext = createContext<readonly string[]>([]);
