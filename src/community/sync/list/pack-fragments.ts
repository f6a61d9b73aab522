// Relays take events of limited size, so the list travels in fragments, each an event of its own.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { payloadLength } from '#src/core/nostr/nip44.ts';
import { serializeEntry, serializeFragment, serializeTombstone } from './fragment-text.ts';
import { liveCommunityEntries } from './live-entries.ts';
import type { CommunityList, CommunityListEntry, CommunityListFragment, JoinMaterial } from './types.ts';
import { withKeysOf } from './unite-keys.ts';

/** The largest event that a fragment should become. */
export const FRAGMENT_BYTE_BUDGET = 57_344;
/** Everything in the event but its content. */
const FRAGMENT_EVENT_OVERHEAD = 320;
/** What one more item can add beside its own text: a comma, the name of its list, a longer count of fragments. */
const ROUND_ITEM_BYTES = 20;
/** The same for the first one, with all that the list has besides. */
const ROUND_ENTRY_BYTES = 512;

/** The same list gives the same fragments on every device. Communities that were left are in them as tombstones only. */
export function communityListFragments(list: CommunityList): CommunityListFragment[] {
  const { entries: _, tombstones, ...extra } = list;
  const fragments: CommunityListFragment[] = [{ ...extra, frags: 1, entries: [], tombstones: [] }];

  function add<Item>(item: Item, kind: 'entries' | 'tombstones', text: string): void {
    const last = fragments.at(-1)!;
    const size = encryptedFragmentSize(byteLength(serializeFragment(last)) + ROUND_ITEM_BYTES + byteLength(text));
    // A new fragment would not hold it any better than one that is empty.
    const isEmpty = last.entries.length + last.tombstones.length === 0;
    if (isEmpty || size <= FRAGMENT_BYTE_BUDGET) {
      fragments[fragments.length - 1] = { ...last, [kind]: [...last[kind], item] };
    } else {
      fragments.push({ frags: 1, entries: [], tombstones: [], [kind]: [item] });
    }
  }

  for (const entry of liveCommunityEntries(list).flatMap(partsOf)) add(entry, 'entries', serializeEntry(entry));
  for (const tombstone of tombstones) add(tombstone, 'tombstones', serializeTombstone(tombstone));
  return fragments.map((fragment) => ({ ...fragment, frags: fragments.length }));
}

/** How large the event of a text of that many bytes is. */
export const encryptedFragmentSize = (textBytes: number): number => payloadLength(textBytes) + FRAGMENT_EVENT_OVERHEAD;

const byteLength = (text: string): number => utf8ToBytes(text).length;

const fits = (entry: CommunityListEntry): boolean =>
  encryptedFragmentSize(byteLength(serializeEntry(entry)) + ROUND_ENTRY_BYTES) <= FRAGMENT_BYTE_BUDGET;

/**
 * The keys of a community only become more, until one text can't hold them. Then several entries of the same community
 * share them, and whoever merges these has all keys again.
 */
function partsOf(entry: CommunityListEntry): CommunityListEntry[] {
  if (fits(entry)) return [entry];
  const { seed, ...rest } = entry;
  if (!seed || seed.root_epoch === entry.current.root_epoch) return halved(rest);
  // Both materials hold much the same keys. Those of the first are looked for in the current one as well.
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
