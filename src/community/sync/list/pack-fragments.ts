// Splits the list into fragments, each published as its own event, because relays limit the size of events.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { payloadLength } from '#src/core/nostr/nip44.ts';
import { serializeEntry, serializeFragment, serializeTombstone } from './fragment-text.ts';
import { liveCommunityEntries } from './live-entries.ts';
import type {
  CommunityList,
  CommunityListEntry,
  CommunityListFragment,
  CommunityTombstone,
  JoinMaterial,
} from './types.ts';
import { withKeysOf } from './unite-keys.ts';

/**
 * Maximum size of a fragment's event. To decrypt it, a remote signer receives it in another encrypted event, for which
 * many relays have a limit of 64 KiB.
 */
export const FRAGMENT_BYTE_BUDGET = 38_912;
/** Size of the event without its content. */
const FRAGMENT_EVENT_OVERHEAD = 320;
/** Maximum overhead per item: a comma, the name of its list, and a longer fragment count. */
const ROUND_ITEM_BYTES = 20;
/** The same for the first item, including the list's other fields. */
const ROUND_ENTRY_BYTES = 512;

/**
 * Deterministic: the same list results in the same fragments on every device. Communities that were left are only
 * included as tombstones.
 */
export function communityListFragments(list: CommunityList): CommunityListFragment[] {
  const { entries: _, tombstones: __, ...extra } = list;
  const entries = liveCommunityEntries(list);
  const fragments: CommunityListFragment[] = [{ ...extra, frags: 1, entries: [], tombstones: [] }];

  function add<Item>(item: Item, kind: 'entries' | 'tombstones', text: string): void {
    const last = fragments.at(-1)!;
    const size = encryptedFragmentSize(byteLength(serializeFragment(last)) + ROUND_ITEM_BYTES + byteLength(text));
    // If the current fragment is empty, a new one wouldn't have more room.
    const isEmpty = last.entries.length + last.tombstones.length === 0;
    if (isEmpty || size <= FRAGMENT_BYTE_BUDGET) {
      fragments[fragments.length - 1] = { ...last, [kind]: [...last[kind], item] };
    } else {
      fragments.push({ frags: 1, entries: [], tombstones: [], [kind]: [item] });
    }
  }

  for (const entry of entries.flatMap(partsOf)) add(entry, 'entries', serializeEntry(entry));
  for (const tombstone of lastingTombstones(list, entries)) {
    add(tombstone, 'tombstones', serializeTombstone(tombstone));
  }
  return fragments.map((fragment) => ({ ...fragment, frags: fragments.length }));
}

/** Other versions compare a removal with `added_at`, and would add the community again if that is later. */
function lastingTombstones(
  { entries, tombstones }: CommunityList,
  live: readonly CommunityListEntry[],
): CommunityTombstone[] {
  const addedAt = new Map(entries.map(({ added_at, community_id }) => [community_id, added_at]));
  for (const { community_id } of live) addedAt.delete(community_id);
  return tombstones.map((tombstone) => ({
    ...tombstone,
    removed_at: Math.max(tombstone.removed_at, addedAt.get(tombstone.community_id) ?? 0),
  }));
}

/** The size of the event for a text of this length, in bytes. */
export const encryptedFragmentSize = (textBytes: number): number => payloadLength(textBytes) + FRAGMENT_EVENT_OVERHEAD;

const byteLength = (text: string): number => utf8ToBytes(text).length;

const fits = (entry: CommunityListEntry): boolean =>
  encryptedFragmentSize(byteLength(serializeEntry(entry)) + ROUND_ENTRY_BYTES) <= FRAGMENT_BYTE_BUDGET;

/**
 * A community's keys can grow beyond the size of one event. They are then distributed over several entries for the same
 * community, and merging these restores all keys.
 */
function partsOf(entry: CommunityListEntry): CommunityListEntry[] {
  if (fits(entry)) return [entry];
  const { seed, ...rest } = entry;
  if (!seed || seed.root_epoch === entry.current.root_epoch) return halved(rest);
  // Both materials have mostly the same keys, so the older keys are only kept in the current one.
  const { held_roots: _, ...bareSeed } = { ...seed, channels: [] };
  const current = withKeysOf(entry.current, seed, entry.channel_cuts);
  return halved({ ...rest, seed: bareSeed, current });
}

function halved(entry: CommunityListEntry): CommunityListEntry[] {
  if (fits(entry)) return [entry];
  const halves = halvesOf(entry.current);
  return halves ? halves.flatMap((current) => halved({ ...entry, current })) : [entry];
}

function halvesOf(material: JoinMaterial): JoinMaterial[] | undefined {
  const { channels, held_roots: heldRoots = [], ...rest } = material;
  const [only] = channels;
  const priors = (channels.length === 1 && only?.priors) || [];
  if (Math.max(channels.length, priors.length, heldRoots.length) < 2) return undefined;
  const channelHalves =
    only && priors.length > 1 ? halfLists(priors).map((half) => [{ ...only, priors: half }]) : halfLists(channels);
  return halfLists(heldRoots).map((roots, index) => ({
    ...rest,
    channels: channelHalves[index] ?? [],
    ...(roots.length > 0 && { held_roots: roots }),
  }));
}

function halfLists<Item>(items: readonly Item[]): [Item[], Item[]] {
  const middle = Math.ceil(items.length / 2);
  return [items.slice(0, middle), items.slice(middle)];
}
