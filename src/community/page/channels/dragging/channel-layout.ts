// Computes the effect of moving a channel: the changes to be stored, and the order to show until then.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { categoryKey } from '#src/community/sync/channels/channel-categories.ts';
import { compareChannelsByPosition } from '#src/community/sync/channels/channel-order.ts';

/** A gap between the channels of the whole list, counted from the top, starting at 0. */
export interface ChannelDropTarget {
  readonly index: number;
  /** The key of its group; omitted outside all categories. */
  readonly category?: string | undefined;
  /** Whether it is below the list, where dropping a channel creates a category. */
  readonly newCategory?: boolean;
}

/** A channel's position. With ranked roles, `category` is an id, otherwise a name. */
export interface ChannelLayoutEntry {
  readonly idHex: ChannelId;
  readonly position?: number | undefined;
  readonly category?: string | undefined;
}

export interface ChannelPlace {
  readonly position: number;
  readonly category?: string | undefined;
}

export type PendingLayout = ReadonlyMap<ChannelId, ChannelPlace>;

/** `channels`: all channels in order, including those shown outside the list, such as the main one. */
export const channelLayoutSnapshot = (channels: readonly CommunityChannel[], ranked: boolean): ChannelLayoutEntry[] =>
  channels.map(({ category, categoryId, idHex, position }, index) =>
    ranked ? { idHex, position: index, category: categoryId } : { idHex, position, category },
  );

export function moveChannelInLayout(
  entries: readonly ChannelLayoutEntry[],
  idHex: ChannelId,
  gap: number,
  category: string | undefined,
): ChannelLayoutEntry[] {
  const from = entries.findIndex((entry) => entry.idHex === idHex);
  const moved = entries[from];
  if (!moved) return [...entries];
  // Removing the channel shifts the gaps below it up by one.
  const to = Math.max(0, from < gap ? gap - 1 : gap);
  return entries.toSpliced(from, 1).toSpliced(to, 0, { ...moved, category });
}

/** With ranked roles, only the moved channel changes; otherwise all channels whose stored position differs. */
export function layoutChangesForMove(
  before: readonly ChannelLayoutEntry[],
  after: readonly ChannelLayoutEntry[],
  idHex: ChannelId,
  ranked: boolean,
): (ChannelPlace & { readonly idHex: ChannelId })[] {
  if (!ranked) return changedLayoutEntries(before, after);
  const isMoved = (entry: ChannelLayoutEntry) => entry.idHex === idHex;
  const [from, position] = [before.findIndex(isMoved), after.findIndex(isMoved)];
  const category = after[position]?.category || undefined;
  const isSame = from === position && (before[from]?.category || undefined) === category;
  return from < 0 || position < 0 || isSame ? [] : [{ idHex, position, category }];
}

function changedLayoutEntries(before: readonly ChannelLayoutEntry[], after: readonly ChannelLayoutEntry[]) {
  const stored = new Map(before.map((entry) => [entry.idHex, entry]));
  return after.flatMap(({ category, idHex }, position) => {
    const old = stored.get(idHex);
    const isSame = old?.position === position && sameCategoryName(old.category, category);
    return isSame ? [] : { idHex, position, category: category?.trim() || undefined };
  });
}

const sameCategoryName = (a = '', b = ''): boolean => categoryKey(a) === categoryKey(b);

export const pendingLayoutOf = (entries: readonly ChannelLayoutEntry[]): PendingLayout =>
  new Map(
    entries.map(({ category, idHex }, position) => [idHex, { position, category: category?.trim() || undefined }]),
  );

/** `nameOf`: returns a category's name. Only with ranked roles. */
export function applyPendingLayout(
  channels: readonly CommunityChannel[],
  pending: PendingLayout,
  nameOf: ((categoryId: string) => string | undefined) | undefined,
): CommunityChannel[] {
  const arranged = channels.map((channel): CommunityChannel => {
    const place = pending.get(channel.idHex);
    if (!place) return channel;
    const { category: _, categoryId: __, ...rest } = channel;
    const { category, position } = place;
    if (!nameOf) return { ...rest, position, category };
    const name = category && nameOf(category);
    return { ...rest, position, ...(name && { category: name, categoryId: category }) } as CommunityChannel;
  });
  return arranged.toSorted(compareChannelsByPosition);
}
