// The rows of a channel in the query cache, from which the view reads them. Sent messages are added immediately.
import type { QueryClient } from '@tanstack/react-query';
import { compareTexts } from '#src/core/compare-texts.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import type { OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';

/** Query key of a channel's `OpenedRumorRow`s, sorted like `mergeChannelRows`. */
export const channelQueryKey = (channelId: string | null) => ['tavrine', 'channel', channelId] as const;
/** Query key of the ids of messages that this account is deleting. */
export const deletedMessagesKey = (channelId: string | null) => ['tavrine', 'msg-deleted', channelId] as const;

/** Rows from the store have no wrap id. */
export type ChannelRow = PlainRumor & Partial<OpenedRumorRow>;
type Rows = readonly ChannelRow[];
type RowKey = Pick<OpenedRumorRow, 'ms' | 'rumorId'>;

/** Removes duplicates and sorts, oldest first. Rows in later lists replace earlier ones. */
export const mergeChannelRows = <Row extends RowKey>(...lists: (readonly Row[])[]): Row[] =>
  [...new Map(lists.flat().map((row) => [row.rumorId, row])).values()].sort(
    (a, b) => a.ms - b.ms || compareTexts(a.rumorId, b.rumorId),
  );

/** Adds the row, and replaces any with the same id or the id `replaced`. */
export const replaceChannelRow = (
  queryClient: QueryClient,
  channelIdHex: ChannelId,
  row: OpenedRumorRow,
  replaced?: EventId,
): void =>
  changeChannelRows(queryClient, channelIdHex, (rows) =>
    mergeChannelRows(
      rows.filter(({ rumorId }) => rumorId !== replaced),
      [row],
    ),
  );

export const removeChannelRow = (queryClient: QueryClient, channelIdHex: ChannelId, removed: EventId): void =>
  changeChannelRows(queryClient, channelIdHex, (rows) => rows.filter(({ rumorId }) => rumorId !== removed));

export const findChannelRow = (
  queryClient: QueryClient,
  channelIdHex: ChannelId,
  wanted: EventId,
): ChannelRow | undefined =>
  queryClient.getQueryData<Rows>(channelQueryKey(channelIdHex))?.find(({ rumorId }) => rumorId === wanted);

/** Does nothing for a channel that hasn't been loaded, because it would otherwise count as loaded. */
export function changeChannelRows(
  queryClient: QueryClient,
  channelIdHex: ChannelId,
  change: (rows: Rows) => Rows,
): void {
  const queryKey = channelQueryKey(channelIdHex);
  const updatedAt = queryClient.getQueryState(queryKey)?.dataUpdatedAt;
  queryClient.setQueryData<Rows>(queryKey, (rows) => rows && change(rows), { updatedAt });
}
