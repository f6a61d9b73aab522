import type { CommunityRemoval } from './types.ts';
import { useCommunity } from './use-communities.ts';
import { useCommunityList } from './use-community-list.ts';

/** How the account left a community; `undefined` for members and for users who never joined. */
export function useFormerMembership(communityId: string | undefined): CommunityRemoval | 'left' | undefined {
  const isMember = useCommunity(communityId) !== undefined;
  const { entries = [], tombstones = [] } = useCommunityList().data?.list ?? {};
  if (isMember) return undefined;
  const removal = tombstones.find(({ community_id }) => community_id === communityId);
  if (removal) return removal.removed_by ?? 'left';
  // The community's entry in the list can't be read.
  return entries.some(({ community_id }) => community_id === communityId) ? 'left' : undefined;
}
