import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { deviceMs } from '#src/core/clock.ts';
import { useDiscoverUnlist } from '#src/community/admin/listings/use-discover-unlist.ts';
import { useCommunityAccess } from '#src/community/admin/use-community-change.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useSavedCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { planTakeDown, reportMissed } from './take-down-community.tsx';

/** Another tab may still be dissolving the community. */
const UNDERWAY_MS = 60_000;

/**
 * A community leaves its owner's list when everything about its end is done. One that is still there was dissolved by a
 * page that has been closed since.
 */
export function UnfinishedDissolutions() {
  const me = useCurrentUser().user?.pubkey;
  const own = useSavedCommunityEntries().filter(({ current }) => current.owner === me);
  return own.map((entry) => {
    const community = communityFromEntry(entry);
    return community && <UnfinishedDissolution key={community.idHex} community={community} />;
  });
}

function UnfinishedDissolution({ community }: { readonly community: Community }) {
  const me = useCurrentUser().user?.pubkey;
  const openAccess = useCommunityAccess(community);
  const { unlistLinks } = useDiscoverUnlist();
  const { data: dissolvedMs } = useCommunityDissolved(community);
  const [startedMs] = useState(deviceMs);
  const isLeft = typeof dissolvedMs === 'number' && dissolvedMs < startedMs - UNDERWAY_MS;
  const finish = useEffectEvent(async () => {
    const access = await openAccess();
    const state = await loadFoldedControlState(community.idHex);
    const registered = (me && state?.registriesByCreator.get(me)) || [];
    const takeDown = planTakeDown(access, { registered, unlistLinks });
    const missed = await takeDown();
    if (missed.length > 0) reportMissed(takeDown, missed);
  });
  useEffect(() => {
    if (isLeft) finish().catch(() => {}); // The next start tries again.
  }, [isLeft]);
  return null;
}
