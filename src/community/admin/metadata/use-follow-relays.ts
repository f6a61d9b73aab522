import { useQuery } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { readControlPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { isCommunityLost, otherSiteRelays } from '#src/community/sync/control/planes/site-relays.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { communityRelays } from '#src/community/sync/list/join-material.ts';
import { useCommunityListActions } from '#src/community/sync/list/use-community-list-actions.ts';
import { useRootStanding } from '#src/community/sync/rekey/use-stranded.ts';
import { wereNewKeysDeleted } from '#src/community/sync/rekey/were-new-keys-deleted.ts';
import { isCurrentRoot } from '#src/community/sync/wire/check-keys.ts';
import { newestControlState } from '../community-access.ts';

const SITE_READ_MS = 60_000;

/**
 * When staff move the community to other relays, updates the account's community list, and with it all of the account's
 * devices.
 */
export function useFollowRelays(community: Community | undefined): void {
  const { nostr: pool } = useNostr();
  useSiteRelays(community);
  const { data: control } = useControlState(community, false);
  const { mutateAsync: changeList } = useCommunityListActions();
  const hasMoved = community !== undefined && newRelaysOf(community, control) !== undefined;
  const followed = useRef(new Set<string>());
  const moveTo = (relays: readonly RelayUrl[] = []) => `${community?.idHex} ${relays.join()}`;

  const follow = useEffectEvent(async (isWanted: () => boolean) => {
    if (!community) return;
    // Another device may have already switched to relays from which this one hasn't read yet. The previous relays also
    // know about the move.
    const chosen = newRelaysOf(community, control);
    // If another device has moved the account back since, this device may have outdated entries, so only the account's
    // current relays are queried.
    const isSecondTime = followed.current.has(moveTo(chosen));
    const ofSite = otherSiteRelays(community);
    const isLost = ofSite.length > 0 && (await isCommunityLost(community));
    const known = isLost ? ofSite : community.relays;
    // With the former relays gone, somebody who was locked out could be alone in answering for the new ones.
    const places = isSecondTime || isLost ? known : [...new Set([...known, ...(chosen ?? [])])];
    let isReached = false;
    const onReached = () => {
      isReached = true;
    };
    await readControlPlane(pool, { ...community, relays: places }, { onReached });
    // With outdated entries, two devices would keep switching the account back and forth.
    if (!isReached) return;
    const moved = newRelaysOf(community, await newestControlState(community));
    if (!moved) return;
    // The former relays, or the site's in place of lost ones, are kept if the move may be by people who were locked out:
    // only there, the new keys will appear.
    const isDoubtful = await wereNewKeysDeleted(pool, community);
    const relays = isDoubtful ? communityRelays([...(isLost ? ofSite : []), ...community.relays, ...moved]) : moved;
    if (relays.join() === community.relays.join() || !isWanted()) return;
    const label = community.idHex.slice(0, 8);
    syncLog('relays', `${label} fold moved relays: [${community.relays.join(', ')}] → [${relays.join(', ')}]`);
    followed.current.add(moveTo(relays));
    await changeList({ type: 'refresh-relays', communityId: community.idHex, relays });
  });
  useEffect(() => {
    if (!hasMoved) return undefined;
    let isWanted = true;
    const followInTime = async () => {
      // Under replaced keys, people who were locked out can name other relays.
      const isCurrent = await isCurrentRoot(pool, community);
      if (isCurrent && isWanted) await follow(() => isWanted);
    };
    followInTime().catch(() => {}); // Opening the page again retries this.
    return () => {
      isWanted = false;
    };
  }, [pool, hasMoved, community]);
}

/**
 * If the community's relays show nothing, reads its latest entries from those of the site, which may name its new ones.
 * New keys come first: people who were locked out can write there under the old ones.
 */
function useSiteRelays(community: Community | undefined): void {
  const { nostr: pool } = useNostr();
  const isCurrent = useRootStanding(community) === 'current';
  const relays = community ? otherSiteRelays(community) : [];
  useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: ['tavrine', 'site-relays', community?.idHex, String(community?.rootEpoch), ...relays],
    queryFn: async ({ signal }) => {
      const isLost = community !== undefined && (await isCommunityLost(community, signal));
      if (isLost && !signal.aborted) await readControlPlane(pool, { ...community, relays });
      return isLost;
    },
    enabled: isCurrent && relays.length > 0,
    refetchInterval: SITE_READ_MS,
  });
}

/** The relays chosen by the community; `undefined` if the account already uses them or the community names none. */
function newRelaysOf({ relays }: Community, control: ControlState | undefined): readonly RelayUrl[] | undefined {
  const chosen = communityRelays(control?.metadata?.relays ?? []);
  return chosen.length > 0 && chosen.join() !== relays.join() ? chosen : undefined;
}
