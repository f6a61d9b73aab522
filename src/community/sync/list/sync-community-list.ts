// Brings the device's list and those of the relays together, and gives each relay what it lacks.
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { communityListSeededName } from '#src/core/names/kv-prefixes.ts';
import { COMMUNITY_LIST_MUTATION_KEY } from '#src/core/names/query-keys.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { showFirstList } from './boot-community-list.ts';
import { bumpRevisions } from './bump-revisions.ts';
import { saveDeviceCopy } from './device-copy.ts';
import { fetchCommunityListFragments, type FetchedFragments } from './fetch-fragments.ts';
import { type FragmentSet, heldFragmentCount } from './fragment-set.ts';
import { getListData, knownListData, type ListAccess, listHomeRelays } from './list-access.ts';
import { EMPTY_LIST } from './live-entries.ts';
import { keepNewerTombstones, mergeCommunityLists } from './merge-community-lists.ts';
import { communityListFragments } from './pack-fragments.ts';
import { fragmentsDiffer, knownCopiesOf, publishCommunityListFragments } from './publish-fragments.ts';
import { rescueRetiredList } from './retired-list.ts';
import { seedCommunityList } from './seed-community-list.ts';
import type { CommunityList, CommunityListQueryData } from './types.ts';

const FIRST_BACKOFF_MS = 60_000;
const MAX_BACKOFF_MS = 3_600_000;

/** Repairs that no relay has confirmed yet. A relay that never takes one must not get it for ever. */
const repairs = new Map<Pubkey, { readonly atMs: number; readonly streak: number }>();

/** How long the next repair waits after this many in a row. */
export const repairBackoffMs = (streak: number): number =>
  Math.min(FIRST_BACKOFF_MS * 2 ** Math.max(0, streak - 1), MAX_BACKOFF_MS);

/** When to look again at a list whose repair is pending. */
export const nextRepairMs = (pubkey: Pubkey): number => repairBackoffMs(repairs.get(pubkey)?.streak ?? 0);

export async function syncCommunityList(access: ListAccess, signal?: AbortSignal): Promise<CommunityListQueryData> {
  const { localEvents, pool, relays, user } = access;
  const [fetched, rescued] = await Promise.all([
    fetchCommunityListFragments(
      pool,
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

  const repair = mayRepair(access, fetched, set) ? await repairRelays(access, fetched, set, list, signal) : undefined;
  return {
    event: repair?.event ?? set.newestEvent,
    list: keepNewerTombstones(list, getListData(access)?.list),
    decryptFailed: false,
    repairPending: repairPending || repair !== undefined,
  };
}

/** Only a list that was read whole may be written, and not while somebody is changing it. */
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

/** Nothing when all relays are up to date. */
async function repairRelays(
  { pool, user }: ListAccess,
  fetched: FetchedFragments,
  { newestEvent }: FragmentSet,
  list: CommunityList,
  signal?: AbortSignal,
): Promise<{ readonly event?: Rumor } | undefined> {
  const { pubkey } = user;
  try {
    const fragments = communityListFragments(list);
    const copies = [...fetched.readFragsByRelay.values()];
    if (!copies.some((copy) => fragmentsDiffer(fragments, copy))) {
      repairs.delete(pubkey);
      return undefined;
    }
    const aheadSecs = newestEvent.created_at - nowSeconds();
    if (aheadSecs >= 0) {
      syncLog('list2', `reconcile: newest edition is ${aheadSecs}s ahead of the clock — not republishing yet`);
      return {};
    }
    const { atMs, streak } = repairs.get(pubkey) ?? { atMs: -Infinity, streak: 0 };
    if (deviceMs() - atMs < repairBackoffMs(streak)) {
      syncLog('list2', 'reconcile: published recently — waiting for the next repair poll');
      return {};
    }
    if (signal?.aborted) return {};
    registerExitReset('community list repairs', () => repairs.clear());
    repairs.set(pubkey, { atMs: deviceMs(), streak: streak + 1 });
    syncLog('list2', 'reconcile: the union or a relay-local copy is stale — publishing it');
    const event = await publishCommunityListFragments(pool, user, list, fetched.answered, knownCopiesOf(fetched));
    await writeFolded(communityListSeededName(pubkey), true);
    return { event };
  } catch (error) {
    syncLog('list2', `reconcile publish failed (${(error as Error).message}) — retrying on a later sync`);
    return {};
  }
}
