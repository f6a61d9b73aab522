import type { EventId } from '#src/core/contracts/ids.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import type { ChannelFloor } from './channel-floor.ts';

/** The rows from the floor on. A message that is open elsewhere stays wherever it stands, and so does all that names it. */
export function letGoBelow(
  rows: readonly ChannelRow[],
  { until }: ChannelFloor,
  open: readonly EventId[],
): ChannelRow[] {
  const openIds = new Set<string>(open);
  const isOpen = ({ rumorId, tags }: ChannelRow): boolean =>
    openIds.has(rumorId) || tags.some(([name, id = '']) => (name === 'e' || name === 'E') && openIds.has(id));
  return rows.filter((row) => {
    // Answers have their own reactions, which come after them.
    if (openIds.size > 0 && isOpen(row)) openIds.add(row.rumorId);
    return row.createdAt >= until || openIds.has(row.rumorId);
  });
}
