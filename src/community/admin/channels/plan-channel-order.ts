// Where channels stand in communities with ranked roles: in a category or above all of them, by keys that leave room
// between them. So a move rewrites few channels, best one.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { reassignRankKeys } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import type { CommunityChannel, Hex64 } from '#src/community/protocol/types.ts';

export type PlacedChannel = Pick<CommunityChannel, 'idHex' | 'categoryId' | 'positionKey'>;

export interface ChannelMove {
  readonly idHex: ChannelId;
  /** Its new place, counted from 0. */
  readonly position: number;
  /** Absent: above all categories. */
  readonly categoryId?: Hex64 | undefined;
}

/** A channel that has to be written. */
export interface ChannelPlacement {
  readonly idHex: ChannelId;
  /** Absent: the key stays. */
  readonly positionKey?: string | undefined;
  readonly categoryId?: Hex64 | undefined;
  readonly hasNewCategory: boolean;
}

/** `channels`: all of them, in order. The positions of the moves count within their categories. */
export function planChannelOrder(
  channels: readonly PlacedChannel[],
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
 * Whoever arranges channels counts in the list that they see. The same moves, counted within the categories: a channel that
 * they can't see stays behind the one that it follows.
 */
export function countWithinCategories(
  channels: readonly PlacedChannel[],
  visible: readonly PlacedChannel[],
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

/** From the first place to the last, since each takes its place among those before. */
function withMoved(staying: readonly ChannelId[], moves: readonly ChannelMove[]): ChannelId[] {
  const order = [...staying];
  for (const { idHex, position } of moves.toSorted((a, b) => a.position - b.position)) {
    order.splice(Math.max(0, position), 0, idHex);
  }
  return order;
}
