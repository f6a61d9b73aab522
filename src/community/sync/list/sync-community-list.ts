// Merges the lists of this device and of the relays, and sends each relay what it lacks.
import { nowSeconds } from '#src/core/clock.ts';
import { ownListsPool } from '#src/accounts/lists/own/own-lists.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { communityListSeededName } from '#src/core/names/kv-prefixes.ts';
import { communityListChangeLock } from '#src/core/names/locks.ts';
import { ownRelayListKey } from '#src/core/names/query-keys.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import type { RelayListEntry } from '#src/core/relay/relay-list.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { bumpRevisions } from './bump-revisions.ts';
import { readDeviceCopy } from './device-copy.ts';
import { fetchCommunityListFragments, type FetchedFragments } from './fetch-fragments.ts';
import { showFirstList, showStoredList } from './first-list.ts';
import { type FragmentSet, heldFragmentCount } from './fragment-set.ts';
import { getListData, knownListData, type ListAccess, listHomeRelays } from './list-access.ts';
import { EMPTY_LIST } from './live-entries.ts';
import { keepNewerTombstones, mergeCommunityLists } from './merge-community-lists.ts';
import { communityListFragments } from './pack-fragments.ts';
import {
  fragmentsDiffer,
  isSameListInCopy,
  knownCopiesOf,
  publishCommunityListFragments,
} from './publish-fragments.ts';
import { claimRepair, endRepairs } from './repair-times.ts';
import { isRetiredListRescued, rescueRetiredList } from './retired-list.ts';
import { saveDeviceCopy } from './save-device-copy.ts';
import { seedCommunityList } from './seed-community-list.ts';
import { markListSettled } from './settled-list.ts';
import type { CommunityList, CommunityListQueryData } from './types.ts';
import { COMMUNITY_LIST_MUTATION_KEY } from './use-community-list-actions.ts';

/** How long a list stays on the relays as another version has divided it. */
const REDIVIDE_SECS = 86_400;

export async function syncCommunityList(access: ListAccess, signal?: AbortSignal): Promise<CommunityListQueryData> {
  const data = await syncWithRelays(access, signal);
  const { entries, tombstones } = data.list;
  const wasMember = [...entries, ...tombstones].some(({ community_id }) => community_id === CONFIGURED_COMMUNITY_ID);
  if (!CONFIGURED_COMMUNITY_ID || wasMember) return data;
  // Before an account is treated as new to this deployment's community, also queries the account's own relays.
  const relays = normalizeRelayList([...access.relays, ...(await relaysBeingFound(access))]);
  return relays.length > access.relays.length ? syncWithRelays({ ...access, relays }, signal) : data;
}

/** When an account is new on this device, its relays are still being looked up. */
async function relaysBeingFound({ queryClient, user }: ListAccess): Promise<readonly RelayUrl[]> {
  const queryKey = ownRelayListKey(user.pubkey);
  const search = queryClient.getQueryCache().find<readonly RelayListEntry[]>({ queryKey });
  await search?.promise?.catch(() => {}); // Treated as not found.
  return (search?.state.data ?? []).filter(({ write }) => write).map(({ url }) => url);
}

async function syncWithRelays(access: ListAccess, signal?: AbortSignal): Promise<CommunityListQueryData> {
  const { localEvents = [], pool, relays, user } = access;
  await showStoredList(access);
  const [fetched, rescued] = await Promise.all([
    fetchCommunityListFragments(
      // A new device already loads all of the account's lists with this pool.
      getListData(access) ? pool : ownListsPool(pool, user.pubkey),
      user,
      relays,
      signal,
      localEvents,
      (events) => void showFirstList(access, events),
    ),
    rescueRetiredList(pool, user, relays, signal),
  ]);
  signal?.throwIfAborted();
  const { failed, set, unreadable } = fetched;
  const isUncertain =
    unreadable || set?.complete === false || listHomeRelays(access).some((url) => failed.includes(url));
  const repairPending = relays.length > 0 && isUncertain;
  if (!set) {
    if (!unreadable) {
      syncLog('list2', 'relay fetch: no fragments');
      if (relays.length > 0) await seedCommunityList(access, rescued, signal);
    }
    const known = await knownListData(access);
    return { ...(known ?? { list: EMPTY_LIST, decryptFailed: unreadable }), repairPending };
  }

  const { declared, list: published } = set;
  syncLog(
    'list2',
    `relay fetch: ${heldFragmentCount(set)} of ${declared} fragment(s), ${published.entries.length} entries, ${published.tombstones.length} tombstones`,
  );
  const known = await knownListData(access);
  const merged = [rescued.list, known?.list, published].reduce<CommunityList>(
    (list, newer) => (newer ? mergeCommunityLists(list, newer) : list),
    EMPTY_LIST,
  );
  const list = bumpRevisions(published, keepNewerTombstones(merged, getListData(access)?.list));
  signal?.throwIfAborted();
  if (await saveDeviceCopy(user.pubkey, { event: set.newestEvent, list })) await rescued.settle();

  const isWhole = mayRepair(access, fetched, set);
  const repair = isWhole ? await repairInTurn(access, fetched, set, list, signal) : undefined;
  const shown = keepNewerTombstones(list, getListData(access)?.list);
  // A removal in the meantime hasn't been published yet.
  const isSettled = isWhole && !repair && !repairPending && shown === list;
  if (isSettled && (await isRetiredListRescued(user.pubkey))) {
    const device = localEvents.map(({ id }) => id).join();
    await markListSettled(user.pubkey, list, { ...fetched.eventIds, device });
  }
  return {
    event: repair?.event ?? set.newestEvent,
    list: shown,
    decryptFailed: false,
    repairPending: repairPending || (repair !== undefined && !repair.canWait),
  };
}

/** Only a completely read list may be written, and not while the user is changing it. */
const mayRepair = (
  access: ListAccess,
  { answered, unreadable }: FetchedFragments,
  { complete }: FragmentSet,
): boolean =>
  access.relays.length > 0 &&
  complete &&
  !unreadable &&
  listHomeRelays(access).some((url) => answered.includes(url)) &&
  access.user.signer.nip44 !== undefined &&
  access.queryClient.isMutating({ mutationKey: COMMUNITY_LIST_MUTATION_KEY }) === 0;

/** Includes changes by other tabs since the list was read, and waits for changes in progress. */
async function repairInTurn(
  access: ListAccess,
  fetched: FetchedFragments,
  set: FragmentSet,
  list: CommunityList,
  signal?: AbortSignal,
): ReturnType<typeof repairRelays> {
  const { pubkey } = access.user;
  let repair: Awaited<ReturnType<typeof repairRelays>> = {};
  await ifTabLockIsFree(communityListChangeLock(pubkey), async () => {
    const copy = await readDeviceCopy(pubkey).catch(() => undefined);
    const newest = copy ? bumpRevisions(set.list, mergeCommunityLists(list, copy.list)) : list;
    repair = await repairRelays(access, fetched, set, newest, signal);
  });
  return repair;
}

interface Repair {
  readonly event?: Rumor;
  /** Whether nothing needs to be checked again soon. */
  readonly canWait?: boolean;
}

/** Resolves to `undefined` if all relays are up to date. */
async function repairRelays(
  { pool, user }: ListAccess,
  fetched: FetchedFragments,
  { newestEvent }: FragmentSet,
  list: CommunityList,
  signal?: AbortSignal,
): Promise<Repair | undefined> {
  const { pubkey } = user;
  try {
    const fragments = communityListFragments(list);
    const stale = [...fetched.readFragsByRelay.values()].filter((copy) => fragmentsDiffer(fragments, copy));
    if (stale.length === 0) {
      endRepairs(pubkey);
      return undefined;
    }
    const aheadSecs = newestEvent.created_at - nowSeconds();
    if (aheadSecs >= 0) {
      syncLog('list2', `reconcile: newest edition is ${aheadSecs}s ahead of the clock — not republishing yet`);
      return {};
    }
    // A device with an older version would divide the list differently again, and so on.
    if (aheadSecs > -REDIVIDE_SECS && stale.every((copy) => isSameListInCopy(fragments, copy))) {
      return { canWait: true };
    }
    if (signal?.aborted) return {};
    if (!claimRepair(pubkey)) {
      syncLog('list2', 'reconcile: published recently — waiting for the next repair poll');
      return {};
    }
    syncLog('list2', 'reconcile: the union or a relay-local copy is stale — publishing it');
    const event = await publishCommunityListFragments(pool, user, list, fetched.answered, knownCopiesOf(fetched));
    await writeFolded(communityListSeededName(pubkey), true);
    return { event };
  } catch (error) {
    syncLog('list2', `reconcile publish failed (${(error as Error).message}) — retrying on a later sync`);
    return {};
  }
}
