import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { bumpRevisions } from './bump-revisions.ts';
import { fetchCommunityListFragments } from './fetch-fragments.ts';
import type { ListAccess } from './list-access.ts';
import { EMPTY_LIST } from './live-entries.ts';
import { joinKnownLists, requireConclusive } from './mutate-community-list.ts';
import { communityListFragments } from './pack-fragments.ts';
import { fragmentsDiffer, knownCopiesOf, publishCommunityListFragments } from './publish-fragments.ts';
import type { CommunityListFragment } from './types.ts';

export interface CommunityListCopy {
  /** The list as published, one event per fragment. Empty if the account has no list. */
  readonly fragments: readonly CommunityListFragment[];
  /** The targets that didn't have the current list. */
  readonly lacking: readonly RelayUrl[];
  /** Whether any target had it. */
  readonly isHeld: boolean;
}

/**
 * Copies the account's list, merged from the device and its relays, to each of the targets. Targets that don't answer
 * are skipped, because they may have data that is missing elsewhere. Rejects with a message for the user if the list
 * can't be read.
 */
export async function copyCommunityList(access: ListAccess, targets: readonly RelayUrl[]): Promise<CommunityListCopy> {
  const { localEvents, pool, relays, user } = access;
  const fetched = await fetchCommunityListFragments(pool, user, [...relays, ...targets], undefined, localEvents);
  await requireConclusive(access, fetched);
  const published = fetched.set?.list ?? EMPTY_LIST;
  const list = bumpRevisions(published, await joinKnownLists(access, published));
  if (!fetched.set && list.entries.length + list.tombstones.length === 0) {
    return { fragments: [], lacking: [], isHeld: true };
  }

  const fragments = communityListFragments(list);
  const lacking = targets.filter((url) => {
    const copy = fetched.readFragsByRelay.get(url);
    return copy !== undefined && fragmentsDiffer(fragments, copy);
  });
  if (lacking.length > 0) await publishCommunityListFragments(pool, user, list, lacking, knownCopiesOf(fetched));
  const isHeld = targets.some((url) => fetched.readFragsByRelay.has(url) && !lacking.includes(url));
  return { fragments, lacking, isHeld };
}
