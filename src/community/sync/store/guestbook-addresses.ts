// From which guestbook addresses each guestbook rumor was read: what a fact is worth depends on where it was written.
import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { guestbookMarksPrefix } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { isValidXOnlyKey } from '#src/community/protocol/guestbook/admitted-rumors.ts';
import { unparsedSnapshotTexts } from '#src/community/protocol/guestbook/guestbook-entries.ts';
import {
  currentGuestbookStreamKey,
  guestbookAuthorities,
  heldGuestbookStreamKeys,
} from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';

type Addresses = Map<EventId, Set<Pubkey>>;

/** What this page has read, there before the stored marks are. */
const known = new Map<CommunityId, Addresses>();
const loads = new Map<CommunityId, Promise<Addresses>>();
/** Raised with every address that is new. */
const versions = new WeakMap<Addresses, number>();

/** Never fails: what is not kept is known until the page closes. */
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

/** The rows with their addresses, by the list that they stand in and each by itself. Both hold for one set of roots. */
interface PlacedRows {
  readonly roots: string;
  readonly rows: WeakMap<PlainRumor, { readonly addressCount: number; readonly placed: PlainRumor }>;
  readonly lists: WeakMap<
    readonly PlainRumor[],
    { readonly version: number; readonly placing: Promise<readonly PlainRumor[]> }
  >;
}

const placedRows = new Map<CommunityId, PlacedRows>();

/**
 * Gives rumors from the store the address they were read from, the current one before older ones. What has not changed since
 * the last call is the same object.
 */
export async function fillGuestbookAddresses(
  community: Community,
  rows: readonly PlainRumor[],
): Promise<readonly PlainRumor[]> {
  const { heldRoots, idHex } = community;
  const addresses = await loadAddresses(idHex);
  const roots = heldRoots.map(({ epoch, refounder }) => `${epoch}/${refounder ?? ''}`).join();
  let known = placedRows.get(idHex);
  if (known?.roots !== roots) placedRows.set(idHex, (known = { roots, rows: new WeakMap(), lists: new WeakMap() }));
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
  known: PlacedRows,
): Promise<readonly PlainRumor[]> {
  const authorities = guestbookAuthorities(community);
  // Long lists of members would hold up the page where they are folded, which asks for all keys at once.
  const listed = unparsedSnapshotTexts(rows.filter(({ author }) => authorities.has(author)));
  await mapInSlices(listed, isValidXOnlyKey);
  const preferred = [currentGuestbookStreamKey(community), ...heldGuestbookStreamKeys(community)].map(({ pk }) => pk);
  return rows.map((row) => {
    if (row.streamPk) return row;
    const recorded = addresses.get(row.rumorId);
    const addressCount = recorded?.size ?? 0;
    const before = known.rows.get(row);
    if (before?.addressCount === addressCount) return before.placed;
    const streamPk = recorded && preferred.find((pk) => recorded.has(pk));
    const placed = streamPk ? { ...row, streamPk } : row;
    known.rows.set(row, { addressCount, placed });
    return placed;
  });
}

export function resetGuestbookAddresses(): void {
  known.clear();
  loads.clear();
  placedRows.clear();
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
    // What this page has read is better than nothing; the next call asks the store again.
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

/** Whether this was new. */
function add(addresses: Addresses, rumorId: EventId, streamPk: Pubkey): boolean {
  const ofRumor = addresses.get(rumorId) ?? new Set();
  const isNew = !ofRumor.has(streamPk);
  addresses.set(rumorId, ofRumor.add(streamPk));
  if (isNew) versions.set(addresses, (versions.get(addresses) ?? 0) + 1);
  return isNew;
}
