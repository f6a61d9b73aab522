import { createContext } from 'react';

/** The public keys that the signed-in account follows. The accounts feature provides them. */
export const FollowedPeopleContext = createContext<readonly string[]>([]);
