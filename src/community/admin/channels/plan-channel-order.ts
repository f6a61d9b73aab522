// Plans the order of channels in communities with ranked roles: in or outside categories, sorted by keys with gaps
// between them. So a move rewrites few channels, ideally one.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { reassignRankKeys } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import type { CommunityChannel, Hex64 } from '#src/community/protocol/types.ts';

export type PositionedChannel = Pick<CommunityChannel, 'idHex' | 'categoryId' | 'positionKey'>;

export interface ChannelMove {
  readonly idHex: ChannelId;
  /** The new index, starting at 0. */
  readonly position: number;
  /** Omit it for a channel outside all categories. */
  readonly categoryId?: Hex64 | undefined;
}

/** A channel that needs a new edition. */
export interface ChannelPlacement {
  readonly idHex: ChannelId;
  /** If omitted, the key stays the same. */
  readonly positionKey?: string | undefined;
  readonly categoryId?: Hex64 | undefined;
  readonly hasNewCategory: boolean;
}

/** `channels`: all channels, in order. The positions in `moves` are relative to their categories. */
export function planChannelOrder(
  channels: readonly PositionedChannel[],
  moves: readonly ChannelMove[],
): readonly ChannelPlacement[] {
  const before = new Map(channels.map((channel) => [channel.idHex, channel]));
  const known = moves.filter(({ idHex }) => before.has(idHex));
  const moved = new Set(known.map(({ idHex }) => idHex));
  const categories = [...new Set(known.map(({ categoryId }) => categoryId))];
  return categories.flatMap((categoryId) => {
    const staying = channels.filter((channel) => channel.categoryId === categoryId && !moved.has(channel.idHex));
    const order = withMoved(
      staying.map(({ idHex }) => idHex),
      known.filter((move) => move.categoryId === categoryId),
    );
    const keys = reassignRankKeys(
      order.map((id) => ({ id, key: before.get(id)?.positionKey })),
      moved,
    );
    return order.flatMap((idHex): ChannelPlacement | readonly [] => {
      const positionKey = keys.get(idHex);
      const hasNewCategory = before.get(idHex)?.categoryId !== categoryId;
      return positionKey === undefined && !hasNewCategory ? [] : { idHex, positionKey, categoryId, hasNewCategory };
    });
  });
}

/**
 * Converts the positions in the list that the user sees to positions within categories. Channels that the user can't
 * see stay behind the one that they follow.
 */
export function countWithinCategories(
  channels: readonly PositionedChannel[],
  visible: readonly PositionedChannel[],
  moves: readonly ChannelMove[],
): readonly ChannelMove[] {
  const targets = new Map(moves.map(({ categoryId, idHex }) => [idHex, categoryId]));
  const categoryOf = new Map(channels.map(({ categoryId, idHex }) => [idHex, categoryId]));
  for (const [idHex, categoryId] of targets) categoryOf.set(idHex, categoryId);
  const staying = visible.flatMap(({ idHex }) => (targets.has(idHex) ? [] : idHex));
  const seen = withMoved(staying, moves);
  return moves.map((move) => {
    const order = seen.filter((idHex) => categoryOf.get(idHex) === move.categoryId);
    for (const [at, { categoryId, idHex }] of channels.entries()) {
      if (categoryId !== move.categoryId || seen.includes(idHex)) continue;
      const leader = channels.slice(0, at).findLast((channel) => order.includes(channel.idHex));
      order.splice(leader ? order.indexOf(leader.idHex) + 1 : 0, 0, idHex);
    }
    return { ...move, position: order.indexOf(move.idHex) };
  });
}

/** In ascending order, because each position includes the channels inserted before it. */
function withMoved(staying: readonly ChannelId[], moves: readonly ChannelMove[]): ChannelId[] {
  const order = [...staying];
  for (const { idHex, position } of moves.toSorted((a, b) => a.position - b.position)) {
    order.splice(Math.max(0, position), 0, idHex);
  }
  return order;
}
