import type { EventId } from '#src/core/contracts/ids.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import type { ChannelFloor } from './channel-floor.ts';

/** Drops the rows below the floor, except for messages that are open elsewhere and everything that refers to them. */
export function letGoBelow(
  rows: readonly ChannelRow[],
  { until }: ChannelFloor,
  open: readonly EventId[],
): ChannelRow[] {
  const openIds = new Set<string>(open);
  const isOpen = ({ rumorId, tags }: ChannelRow): boolean =>
    openIds.has(rumorId) || tags.some(([name, id = '']) => (name === 'e' || name === 'E') && openIds.has(id));
  return rows.filter((row) => {
    // Replies can have reactions, which come later in the list.
    if (openIds.size > 0 && isOpen(row)) openIds.add(row.rumorId);
    return row.createdAt >= until || openIds.has(row.rumorId);
  });
}
