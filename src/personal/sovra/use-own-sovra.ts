import { useProfilePending } from '#src/core/profiles/profile-pending.ts';
import { useCurrentUserProfile } from '#src/core/profiles/use-author.ts';
import { parseSovraMembership } from './membership.ts';

/** The membership of the signed-in account, with the profile that it stands in. */
export function useOwnSovra() {
  const { event, imeta, isLoading, metadata, user } = useCurrentUserProfile();
  const isPending = useProfilePending(user?.pubkey);
  return {
    pubkey: user?.pubkey,
    metadata,
    imeta,
    sovra: parseSovraMembership(metadata),
    /** It may still turn out to be a member. */
    isLoading: isLoading || (isPending && !event),
  };
}
