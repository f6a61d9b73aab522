import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { getChannelSightings, sightingsReady } from '#src/community/sync/store/sightings/sightings.ts';
import { communityMessageRules } from '#src/community/view/community-message-rules.ts';
import { useMemberMedia } from '#src/community/view/state/community-media-policy.tsx';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import type { WordSources } from './word-candidate.ts';

/** Members of a community are judged by the rule of its channels, all others by whether the user has chosen them. */
export function useShownAvatars(self: Pubkey): WordSources['isAvatarShown'] {
  const { isChosen } = useKnownPeers();
  const entries = useCommunityEntries();
  const mediaOf = useMemberMedia();
  return async ({ author, path }, src) => {
    const route = parseRoutePath(path.split('?', 1)[0] ?? '');
    const communityId = route?.kind === 'tavrine' ? route.communityId : undefined;
    const entry = entries.find(({ community_id }) => community_id === communityId);
    const community = entry && communityFromEntry(entry);
    if (!community) return isChosen(author, false);
    const loading = loadFoldedControlState(community.idHex).catch(() => undefined); // Then nobody counts as staff.
    const [state] = await Promise.all([loading, sightingsReady()]);
    const { isStaff } = communityMessageRules(community, state, self);
    const sightings = getChannelSightings(community.idHex);
    return mediaOf({ isStaff, now: nowMs(), sightings }).showsAvatar(src, author);
  };
}
