import type { CommunityChannel, Epoch, PlainRumor } from '#src/community/protocol/types.ts';

/** Removes messages written under a key after it was replaced. Returns the same array if there are none. */
export function filterRetiredEpochRows<Row extends Pick<PlainRumor, 'epoch' | 'createdAt'>>(
  rows: readonly Row[],
  { streams }: Pick<CommunityChannel, 'streams'>,
): readonly Row[] {
  const endOf = new Map<Epoch, number>();
  for (const { epoch, retiredAt = Infinity } of streams) endOf.set(epoch, Math.max(endOf.get(epoch) ?? 0, retiredAt));
  const isLive = ({ epoch, createdAt }: Row) => epoch === undefined || createdAt <= (endOf.get(epoch) ?? Infinity);
  return rows.every(isLive) ? rows : rows.filter(isLive);
}
