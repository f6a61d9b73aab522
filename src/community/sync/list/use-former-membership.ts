import type { CommunityRemoval } from './types.ts';
import { useCommunity } from './use-communities.ts';
import { useCommunityList } from './use-community-list.ts';

/** How the account has come out of a community; nothing for members and for who has never been inside. */
export function useFormerMembership(communityId: string | undefined): CommunityRemoval | 'left' | undefined {
  const isMember = useCommunity(communityId) !== undefined;
  const { entries = [], tombstones = [] } = useCommunityList().data?.list ?? {};
  if (isMember) return undefined;
  const removal = tombstones.find(({ community_id }) => community_id === communityId);
  if (removal) return removal.removed_by ?? 'left';
  // What the list has of it can't be read.
  return entries.some(({ community_id }) => community_id === communityId) ? 'left' : undefined;
}
