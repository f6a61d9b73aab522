import { createContext, useContext } from 'react';

export type StaffTier = 'owner' | 'admin' | 'moderator';

/** What members are in the community around a message. Its page fills it; elsewhere nobody is staff. */
export const StaffTierContext = createContext<(pubkey: string) => StaffTier | undefined>(() => undefined);

export const useStaffTier = (pubkey: string | undefined): StaffTier | undefined => {
  const tierOf = useContext(StaffTierContext);
  return pubkey === undefined ? undefined : tierOf(pubkey);
};
