import { skipToken, useQuery } from '@tanstack/react-query';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { sharedCommunitiesKey } from '#src/core/names/dm-query-keys.ts';
import { loadGuestbookMembers } from '#src/community/admin/guestbook/guestbook-members.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useSavedCommunityEntries } from '#src/community/sync/list/use-communities.ts';

const STALE_MS = 60_000;
const NONE: ReadonlyMap<string, string> = new Map();

/** By public key, the name of a community that the account and somebody who writes to it are both in. */
export function useDmSharedCommunities(pubkeys: readonly string[], enabled = true): ReadonlyMap<string, string> {
  const entries = useSavedCommunityEntries();
  const isWanted = enabled && pubkeys.length > 0 && entries.length > 0;
  const communities = isWanted ? entries.flatMap((entry) => communityFromEntry(entry) ?? []) : [];
  const epochs = communities.map(({ heldRoots, idHex }) => `${idHex}:${heldRoots.map(({ epoch }) => epoch).join('-')}`);
  const { data = NONE } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: sharedCommunitiesKey(epochs, pubkeys),
    queryFn: communities.length > 0 ? () => findSharedCommunities(communities, pubkeys) : skipToken,
    staleTime: STALE_MS,
  });
  return data;
}

/** As far as this device knows. */
export async function findSharedCommunities(
  communities: readonly Community[],
  pubkeys: readonly string[],
): Promise<ReadonlyMap<string, string>> {
  const names = new Map<string, string>();
  for (const community of communities) {
    const members = await loadGuestbookMembers(community, await loadFoldedControlState(community.idHex));
    for (const pubkey of pubkeys) {
      if (!names.has(pubkey) && members.has(pubkey as Pubkey)) names.set(pubkey, community.name);
    }
  }
  return names;
}
