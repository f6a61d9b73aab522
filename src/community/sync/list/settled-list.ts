// Mostly nothing has happened to the list since the last visit. Then it need not be opened, joined or mended again: each of
// these takes a part of the program, and a signer may ask a person for each opening.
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

/** The ids of all events of the list that a relay holds, in one text; `device`: those that were stored here. */
export type EventIdsByRelay = Readonly<Partial<Record<RelayUrl | 'device', string>>>;

interface SettledList {
  readonly list: string;
  readonly eventIds: EventIdsByRelay;
}

export const eventIdsOf = ({ eventsByRelay }: RelayAnswers): EventIdsByRelay =>
  Object.fromEntries(
    Array.from(eventsByRelay, ([url, events]) => [url, [...new Set(events.map(({ id }) => id))].toSorted().join()]),
  );

/** Notes that all relays hold the list as it is. */
export const markListSettled = (pubkey: Pubkey, list: CommunityList, eventIds: EventIdsByRelay): Promise<void> =>
  writeFolded(communityListSettledName(pubkey), { list: hashOf(list), eventIds } satisfies SettledList);

/** The list that is shown, when neither it nor what the relays hold has changed since it was settled. */
export async function readSettledList(
  access: ListAccess,
  signal?: AbortSignal,
): Promise<CommunityListQueryData | undefined> {
  const { localEvents = [], pool, relays, user } = access;
  const settled = await readFolded<SettledList>(communityListSettledName(user.pubkey));
  const isKnown = () => settled !== undefined && hashOf(getListData(access)?.list) === settled.list;
  if (!settled || !isKnown()) return undefined;
  // The live subscription hears also relays that are not asked here.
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
