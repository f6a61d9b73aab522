// Records from which guestbook addresses each rumor was read, because the validity of an entry depends on that.
import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { guestbookMarksPrefix } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { workerCheckKeys } from '#src/core/relay/crypto-workers.ts';
import { noteCheckedKeys } from '#src/community/protocol/guestbook/admitted-rumors.ts';
import { uncheckedSnapshotKeys } from '#src/community/protocol/guestbook/guestbook-entries.ts';
import {
  currentGuestbookStreamKey,
  guestbookAuthorities,
  heldGuestbookStreamKeys,
} from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';

type Addresses = Map<EventId, Set<Pubkey>>;

/** Addresses seen by this page. Available before the stored ones are loaded. */
const known = new Map<CommunityId, Addresses>();
const loads = new Map<CommunityId, Promise<Addresses>>();
/** Incremented with every new address. */
const versions = new WeakMap<Addresses, number>();

/** Never rejects. If storing fails, the addresses stay in memory until the page closes. */
export async function noteGuestbookAddresses(
  communityIdHex: CommunityId,
  rumors: readonly PlainRumor[],
): Promise<void> {
  const addresses = addressesOf(communityIdHex);
  const prefix = guestbookMarksPrefix(communityIdHex);
  const { kv } = getLocalDb();
  const writes = rumors.flatMap(({ rumorId, streamPk }) =>
    streamPk && add(addresses, rumorId, streamPk) ? [kv.set(`${prefix}${rumorId}:${streamPk}`, 1)] : [],
  );
  await Promise.allSettled(writes);
}

/** Rows with their addresses, cached both per row and per list. Only valid for one set of roots. */
interface AddressedRows {
  readonly roots: string;
  readonly rows: WeakMap<PlainRumor, { readonly addressCount: number; readonly addressed: PlainRumor }>;
  readonly lists: WeakMap<
    readonly PlainRumor[],
    { readonly version: number; readonly placing: Promise<readonly PlainRumor[]> }
  >;
}

const addressedRows = new Map<CommunityId, AddressedRows>();

/** Adds the address from which each rumor was read, preferring the current one. Unchanged rows keep their identity. */
export async function fillGuestbookAddresses(
  community: Community,
  rows: readonly PlainRumor[],
): Promise<readonly PlainRumor[]> {
  const { heldRoots, idHex } = community;
  const addresses = await loadAddresses(idHex);
  const roots = heldRoots.map(({ epoch, refounder }) => `${epoch}/${refounder ?? ''}`).join();
  let known = addressedRows.get(idHex);
  if (known?.roots !== roots) addressedRows.set(idHex, (known = { roots, rows: new WeakMap(), lists: new WeakMap() }));
  const version = versions.get(addresses) ?? 0;
  const list = known.lists.get(rows);
  if (list?.version === version) return list.placing;
  const placing = placeRows(community, rows, addresses, known);
  known.lists.set(rows, { version, placing });
  return placing;
}

async function placeRows(
  community: Community,
  rows: readonly PlainRumor[],
  addresses: Addresses,
  known: AddressedRows,
): Promise<readonly PlainRumor[]> {
  // On a first visit, deriving the keys would delay the first messages.
  if (rows.length === 0) return rows;
  const authorities = guestbookAuthorities(community);
  // Long member lists are checked in workers, because folding them would otherwise block the page.
  const listed = uncheckedSnapshotKeys(rows.filter(({ author }) => authorities.has(author)));
  noteCheckedKeys(listed, await workerCheckKeys(listed));
  const preferred = [currentGuestbookStreamKey(community), ...heldGuestbookStreamKeys(community)].map(({ pk }) => pk);
  return rows.map((row) => {
    if (row.streamPk) return row;
    const recorded = addresses.get(row.rumorId);
    const addressCount = recorded?.size ?? 0;
    const before = known.rows.get(row);
    if (before?.addressCount === addressCount) return before.addressed;
    const streamPk = recorded && preferred.find((pk) => recorded.has(pk));
    const addressed = streamPk ? { ...row, streamPk } : row;
    known.rows.set(row, { addressCount, addressed });
    return addressed;
  });
}

export function resetGuestbookAddresses(): void {
  known.clear();
  loads.clear();
  addressedRows.clear();
}

function addressesOf(communityIdHex: CommunityId): Addresses {
  let addresses = known.get(communityIdHex);
  if (!addresses) known.set(communityIdHex, (addresses = new Map()));
  return addresses;
}

function loadAddresses(communityIdHex: CommunityId): Promise<Addresses> {
  const underway = loads.get(communityIdHex);
  if (underway) return underway;
  const addresses = addressesOf(communityIdHex);
  const loading = readStored(communityIdHex, addresses).catch(() => {
    // Uses the addresses seen by this page. The next call tries to load the stored ones again.
    if (loads.get(communityIdHex) === loading) loads.delete(communityIdHex);
    return addresses;
  });
  loads.set(communityIdHex, loading);
  return loading;
}

async function readStored(communityIdHex: CommunityId, addresses: Addresses): Promise<Addresses> {
  const prefix = guestbookMarksPrefix(communityIdHex);
  for (const { key } of await getLocalDb().kv.list({ prefix })) {
    const [rumorId, streamPk] = key.slice(prefix.length).split(':');
    if (rumorId && streamPk) add(addresses, rumorId as EventId, streamPk as Pubkey);
  }
  return addresses;
}

/** Returns whether the address is new. */
function add(addresses: Addresses, rumorId: EventId, streamPk: Pubkey): boolean {
  const ofRumor = addresses.get(rumorId) ?? new Set();
  const isNew = !ofRumor.has(streamPk);
  addresses.set(rumorId, ofRumor.add(streamPk));
  if (isNew) versions.set(addresses, (versions.get(addresses) ?? 0) + 1);
  return isNew;
}
