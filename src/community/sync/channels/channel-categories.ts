import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { ChannelCategory, CommunityChannel, Hex64 } from '#src/community/protocol/types.ts';

export interface ChannelGroup<Channel> {
  /** The category's id, or the `categoryKey` of a name without a record. */
  readonly key: string;
  readonly name: string;
  readonly channels: readonly Channel[];
}

const MIN_FOLDABLE = 3;

/** Treats different spellings of a name as the same category. */
export const categoryKey = (name: string): string => name.trim().toLowerCase();

/** Categories are sorted by the order of their first channels. */
export function groupChannelsByCategory<Channel extends Pick<CommunityChannel, 'categoryId'>>(
  channels: readonly Channel[],
  categoryNameOf: (channel: Channel) => string | undefined,
): { readonly uncategorized: readonly Channel[]; readonly categories: readonly ChannelGroup<Channel>[] } {
  const uncategorized: Channel[] = [];
  const categories = new Map<string, { key: string; name: string; channels: Channel[] }>();
  for (const channel of channels) {
    const name = categoryNameOf(channel)?.trim();
    if (!name) {
      uncategorized.push(channel);
      continue;
    }
    const key = channel.categoryId ?? categoryKey(name);
    const group = categories.get(key);
    if (group) group.channels.push(channel);
    else categories.set(key, { key, name, channels: [channel] });
  }
  return { uncategorized, categories: [...categories.values()] };
}

/** The order in channel lists: first the channels without a category, then each category. */
export function inListOrder(channels: readonly CommunityChannel[]): CommunityChannel[] {
  const { categories, uncategorized } = groupChannelsByCategory(channels, ({ category }) => category);
  return [...uncategorized, ...categories.flatMap((group) => group.channels)];
}

export function distinctCategoryNames<Item>(
  items: readonly Item[],
  nameOf: (item: Item) => string | undefined,
): string[] {
  const names = new Map<string, string>();
  for (const item of items) {
    const name = nameOf(item)?.trim();
    if (name && !names.has(categoryKey(name))) names.set(categoryKey(name), name);
  }
  return [...names.values()];
}

/** Sorts the groups like the community's categories. Those without a record come last. */
export function orderChannelCategories<Channel>(
  groups: readonly ChannelGroup<Channel>[],
  categories: readonly Pick<ChannelCategory, 'idHex' | 'name'>[],
  showEmpty: (idHex: Hex64) => boolean,
): ChannelGroup<Channel>[] {
  const byKey = new Map(groups.map((group) => [group.key, group]));
  const ordered = categories.flatMap(({ idHex, name }): ChannelGroup<Channel>[] => {
    const group = byKey.get(idHex);
    byKey.delete(idHex);
    if (group) return [group];
    return showEmpty(idHex) ? [{ key: idHex, name: name || idHex.slice(0, 8), channels: [] }] : [];
  });
  return [...ordered, ...byKey.values()];
}

/** The channels that can be collapsed together. Empty for less than a few, or if it would be all channels. */
export function foldableChannelIds(
  channels: readonly CommunityChannel[],
  predicate: (channel: CommunityChannel) => boolean,
): ReadonlySet<ChannelId> {
  const ids = channels.filter(predicate).map(({ idHex }) => idHex);
  return new Set(ids.length >= MIN_FOLDABLE && ids.length < channels.length ? ids : []);
}
