import { useProfilePending } from '#src/core/profiles/profile-pending.ts';
import { useCurrentUserProfile } from '#src/core/profiles/use-author.ts';
import { parseSovraMembership } from './membership.ts';

/** The membership of the logged-in account, and the profile that contains it. */
export function useOwnSovra() {
  const { event, imeta, isLoading, metadata, user } = useCurrentUserProfile();
  const isPending = useProfilePending(user?.pubkey);
  return {
    pubkey: user?.pubkey,
    metadata,
    imeta,
    sovra: parseSovraMembership(metadata),
    /** Whether the account may still turn out to be a member. */
    isLoading: isLoading || (isPending && !event),
  };
}
