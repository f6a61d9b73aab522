// Usually the list hasn't changed since the last visit. This detects that, to avoid decrypting, merging and repairing
// it again, which needs additional code and may prompt the user.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { shownListsPool } from '#src/accounts/lists/own/read-list.ts';
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { communityListSettledName } from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { canonicalJson } from '#src/community/protocol/writers/canonical-json.ts';
import { getListData, type ListAccess, listHomeRelays, wholeListFilter } from './list-access.ts';
import { queryEachRelay, type RelayAnswers } from '#src/core/relay/query-each-relay.ts';
import type { CommunityList, CommunityListQueryData } from './types.ts';

/** The ids of all events of the list by relay, joined into one string. `device`: those stored on this device. */
export type EventIdsByRelay = Readonly<Partial<Record<RelayUrl | 'device', string>>>;

interface SettledList {
  readonly list: string;
  readonly eventIds: EventIdsByRelay;
}

export const eventIdsOf = ({ eventsByRelay }: RelayAnswers): EventIdsByRelay =>
  Object.fromEntries(
    Array.from(eventsByRelay, ([url, events]) => [url, [...new Set(events.map(({ id }) => id))].toSorted().join()]),
  );

/** Records that all relays have the list in its current form. */
export const markListSettled = (pubkey: Pubkey, list: CommunityList, eventIds: EventIdsByRelay): Promise<void> =>
  writeFolded(communityListSettledName(pubkey), { list: hashOf(list), eventIds } satisfies SettledList);

/** The current list, if neither it nor the relays' events have changed since it was recorded. */
export async function readSettledList(
  access: ListAccess,
  signal?: AbortSignal,
): Promise<CommunityListQueryData | undefined> {
  const { localEvents = [], pool, relays, user } = access;
  const settled = await readFolded<SettledList>(communityListSettledName(user.pubkey));
  const isKnown = () => settled !== undefined && hashOf(getListData(access)?.list) === settled.list;
  if (!settled || !isKnown()) return undefined;
  // The live subscription also receives events from relays that aren't queried here.
  const known = Object.values(settled.eventIds).join();
  if (localEvents.some(({ id }) => !known.includes(id))) return undefined;
  const targets = [...relays, ...DEFAULT_COMMUNITY_RELAYS];
  const answers = await queryEachRelay(
    await shownListsPool(pool, user.pubkey),
    targets,
    [wholeListFilter(user.pubkey)],
    signal,
  );
  signal?.throwIfAborted();
  const isSame = Object.entries(eventIdsOf(answers)).every(([url, ids]) => settled.eventIds[url as RelayUrl] === ids);
  if (!isSame || !isKnown()) return undefined;
  const repairPending = relays.length > 0 && listHomeRelays(access).some((url) => answers.failed.includes(url));
  return { ...getListData(access)!, decryptFailed: false, repairPending };
}

const hashOf = (list: CommunityList | undefined): string =>
  bytesToHex(sha256(utf8ToBytes(canonicalJson(list ?? null))));
