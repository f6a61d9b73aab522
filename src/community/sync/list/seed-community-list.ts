// Handles relays that have no list at all: it was never published, they have lost it, or the right relay didn't answer.
import { syncLog } from '#src/core/debug/sync-log.ts';
import { communityListSeededName } from '#src/core/names/kv-prefixes.ts';
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { collectUntilEose } from '#src/core/relay/relay-set-query.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { saveDeviceCopy } from './save-device-copy.ts';
import { type ListPool, LIST_RELAY_TIMEOUT_MS } from '#src/core/relay/query-each-relay.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from './list-access.ts';
import { knownListData, type ListAccess, listHomeRelays, setListData } from './list-access.ts';
import { EMPTY_LIST } from './live-entries.ts';
import { mergeCommunityLists } from './merge-community-lists.ts';
import { publishCommunityListFragments } from './publish-fragments.ts';
import type { RescuedList } from './retired-list.ts';

/**
 * Publishes the list known on this device once, and only if the relays explicitly answer that they have none. After
 * that, an empty answer is treated as an error.
 */
export async function seedCommunityList(access: ListAccess, rescued: RescuedList, signal?: AbortSignal): Promise<void> {
  const { pool, relays, user } = access;
  const seededName = communityListSeededName(user.pubkey);
  const known = await knownListData(access);
  const list = mergeCommunityLists(rescued.list ?? EMPTY_LIST, known?.list ?? EMPTY_LIST);
  if (!rescued.list) await rescued.settle();
  if (list.entries.length === 0 && list.tombstones.length === 0) return;

  if (await readFolded(seededName)) {
    if (!rescued.list) return;
    if (await saveDeviceCopy(user.pubkey, { ...known, list })) await rescued.settle();
    setListData(access, { ...known, list });
    return;
  }

  const { answered, sawFragments } = await probeFragmentRelays(pool, user.pubkey, relays, signal);
  if (signal?.aborted) return;
  if (sawFragments || !listHomeRelays(access).some((url) => answered.includes(url))) {
    syncLog('list2', 'seed DEFERRED — the empty read is unconfirmed; retrying on a later sync');
    return;
  }
  const source = rescued.list ? 'local state + the retired 13302' : 'local state';
  syncLog('list2', `no fragments held anywhere (confirmed per relay) — seeding from ${source}`);
  try {
    const event = await publishCommunityListFragments(pool, user, list, answered);
    await writeFolded(seededName, true);
    if (await saveDeviceCopy(user.pubkey, { event, list })) await rescued.settle();
    if (event) setListData(access, { event, list });
  } catch (error) {
    syncLog('list2', `seed failed: ${(error as Error).message}`);
  }
}

/** Asks the relays one after another whether they have any part of the list. */
async function probeFragmentRelays(
  pool: ListPool,
  pubkey: string,
  relays: readonly string[],
  signal?: AbortSignal,
): Promise<{ readonly answered: readonly RelayUrl[]; readonly sawFragments: boolean }> {
  const filter = { kinds: [COMMUNITY_LIST_FRAGMENT_KIND], authors: [pubkey], limit: 1 };
  const answered: RelayUrl[] = [];
  let sawFragments = false;
  for (const url of normalizeRelayList([...relays, ...DEFAULT_COMMUNITY_RELAYS])) {
    const stop = AbortSignal.any([AbortSignal.timeout(LIST_RELAY_TIMEOUT_MS), ...(signal ? [signal] : [])]);
    try {
      const events = await collectUntilEose(pool.relay(url), [filter], { signal: stop });
      answered.push(url);
      sawFragments ||= events.length > 0;
    } catch {
      // No answer allows no conclusion.
    }
  }
  return { answered, sawFragments };
}
