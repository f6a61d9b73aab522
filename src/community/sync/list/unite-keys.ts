// Merges keys from two devices, each of which may have keys that the other lacks. The result doesn't depend on the
// order: the keys themselves determine which is the current one.
import { compareTexts } from '#src/core/compare-texts.ts';
import { LOST_ROOT_SECS } from './join-material.ts';
import { retiredKeysOf } from './retired-keys.ts';
import type { ChannelCut, ChannelKeyEntry, HeldRootEntry, JoinMaterial, RetiredKey } from './types.ts';

/** Adds all keys of the other material to this one. */
export function withKeysOf(material: JoinMaterial, other: JoinMaterial, cuts?: readonly ChannelCut[]): JoinMaterial {
  const isOwnRoot = ({ epoch, key }: HeldRootEntry): boolean =>
    epoch === material.root_epoch && key === material.community_root;
  const heldRoots = uniteKeys([
    ...retiredKeysOf(material.held_roots),
    rootOf(other),
    ...retiredKeysOf(other.held_roots),
  ]).filter((root) => !isOwnRoot(root));
  return {
    ...(isOwnRoot(rootOf(other)) && staffKeysFor(material, other)),
    ...material,
    channels: withoutCutChannels(mergeChannelKeys(material.channels, other.channels), cuts),
    ...(heldRoots.length > 0 && { held_roots: heldRoots }),
  };
}

const rootOf = ({ community_root, control_pk, control_root, refounder, root_epoch }: JoinMaterial): HeldRootEntry => ({
  epoch: root_epoch,
  key: community_root,
  ...(control_pk !== undefined && { control_pk }),
  ...(control_root !== undefined && { control_root }),
  ...(refounder !== undefined && { refounder }),
});

/** The keys that only staff receive with a root. The secret is only valid for its own control address. */
function staffKeysFor(material: JoinMaterial, { control_pk, control_root }: JoinMaterial): Partial<JoinMaterial> {
  if (control_pk === undefined || (material.control_pk ?? control_pk) !== control_pk) return {};
  return { control_pk, ...(control_root !== undefined && { control_root }) };
}

/** One entry per channel, sorted by id. Names and other fields come from the first list that has them. */
function mergeChannelKeys(first: readonly ChannelKeyEntry[], second: readonly ChannelKeyEntry[]): ChannelKeyEntry[] {
  const merged = new Map<string, ChannelKeyEntry>();
  for (const entry of [...first, ...second]) {
    const id = entry.id.toLowerCase();
    const known = merged.get(id);
    merged.set(id, { ...(known ? mergeChannel(known, entry) : entry), id });
  }
  return sortedById([...merged.values()]);
}

function mergeChannel(known: ChannelKeyEntry, entry: ChannelKeyEntry): ChannelKeyEntry {
  const isSameKey = known.epoch === entry.epoch && known.key === entry.key;
  const [winner, loser] = compareChannelKeys(known, entry) <= 0 ? [known, entry] : [entry, known];
  const priors = [...retiredKeysOf(winner.priors), ...ownKeyOf(loser), ...retiredKeysOf(loser.priors)];
  return withPriors(isSameKey ? { ...loser, ...winner } : winner, priors);
}

/**
 * Sort order: entries with a key, then those whose key the other entry doesn't list as replaced, then the newer epoch,
 * then the smaller key.
 */
const compareChannelKeys = (a: ChannelKeyEntry, b: ChannelKeyEntry): number =>
  Number(b.key !== undefined) - Number(a.key !== undefined) ||
  Number(isLostIn(b, a)) - Number(isLostIn(a, b)) ||
  b.epoch - a.epoch ||
  compareTexts(a.key ?? '', b.key ?? '');

const isLostIn = ({ priors }: ChannelKeyEntry, { epoch, key }: ChannelKeyEntry): boolean =>
  retiredKeysOf(priors).some(
    (prior) => prior.epoch === epoch && prior.key === key && prior.retired_at === LOST_ROOT_SECS,
  );

export const ownKeyOf = ({ epoch, key }: ChannelKeyEntry): RetiredKey[] => (key === undefined ? [] : [{ epoch, key }]);

/** Sets the older keys of an entry, excluding its current one. If there are none, the entry stays the same. */
export function withPriors(entry: ChannelKeyEntry, keys: readonly RetiredKey[]): ChannelKeyEntry {
  const priors = uniteKeys(keys).filter(({ epoch, key }) => key !== entry.key || epoch < entry.epoch);
  return priors.length > 0 ? { ...entry, priors } : entry;
}

/**
 * Removes duplicate keys and sorts by epoch, newest first. Of several retirement times, the first counts, because the
 * others may come from the announcement of a key that lost. Keys that have lost stay lost.
 */
function uniteKeys<Key extends RetiredKey>(keys: readonly Key[]): Key[] {
  const united = new Map<string, Key>();
  for (const key of keys) {
    const name = `${key.epoch}:${key.key}`;
    const known = united.get(name);
    united.set(name, { ...key, ...known, ...(key.retired_at === LOST_ROOT_SECS && { retired_at: LOST_ROOT_SECS }) });
  }
  return [...united.values()].toSorted((a, b) => b.epoch - a.epoch || compareTexts(a.key, b.key));
}

/** Drops channels to which the account has lost access, even if another device still has the key. */
export function withoutCutChannels(
  channels: readonly ChannelKeyEntry[],
  cuts: readonly ChannelCut[] = [],
): readonly ChannelKeyEntry[] {
  const cutAt = new Map(cuts.map(({ id, epoch }) => [id.toLowerCase(), epoch]));
  return cuts.length === 0 ? channels : channels.filter(({ epoch, id }) => epoch >= (cutAt.get(id.toLowerCase()) ?? 0));
}

/** The latest cut of each channel; `undefined` if there are none. */
export function mergeCuts(
  first: readonly ChannelCut[] = [],
  second: readonly ChannelCut[] = [],
): readonly ChannelCut[] | undefined {
  const latest = new Map<string, number>();
  for (const { epoch, id } of [...first, ...second]) {
    latest.set(id.toLowerCase(), Math.max(epoch, latest.get(id.toLowerCase()) ?? 0));
  }
  return latest.size > 0 ? sortedById(Array.from(latest, ([id, epoch]) => ({ id, epoch }))) : undefined;
}

export const sortedById = <Item extends { readonly id: string }>(items: readonly Item[]): Item[] =>
  items.toSorted((a, b) => compareTexts(a.id, b.id));
