// The rows of a channel in the query cache, where the view reads them. Sending puts its own rows there at once.
import type { QueryClient } from '@tanstack/react-query';
import { compareTexts } from '#src/core/compare-texts.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import type { OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';

/** The `OpenedRumorRow`s of a channel, in the order of `mergeChannelRows`. */
export const channelQueryKey = (channelId: string | null) => ['tavrine', 'channel', channelId] as const;
/** Rumor ids of messages that this account is deleting. */
export const deletedMessagesKey = (channelId: string | null) => ['tavrine', 'msg-deleted', channelId] as const;

/** A row from the store lacks the wrap that it came in. */
export type ChannelRow = PlainRumor & Partial<OpenedRumorRow>;
type Rows = readonly ChannelRow[];
type RowKey = Pick<OpenedRumorRow, 'ms' | 'rumorId'>;

/** Each rumor once, oldest first. A later list's row takes the place of an earlier one. */
export const mergeChannelRows = <Row extends RowKey>(...lists: (readonly Row[])[]): Row[] =>
  [...new Map(lists.flat().map((row) => [row.rumorId, row])).values()].sort(
    (a, b) => a.ms - b.ms || compareTexts(a.rumorId, b.rumorId),
  );

/** Adds the row, in the place of what stands there under its id or under `replaced`. */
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

/** A channel that nobody has opened yet stays empty, or it would pass for read. */
export function changeChannelRows(
  queryClient: QueryClient,
  channelIdHex: ChannelId,
  change: (rows: Rows) => Rows,
): void {
  const queryKey = channelQueryKey(channelIdHex);
  const updatedAt = queryClient.getQueryState(queryKey)?.dataUpdatedAt;
  queryClient.setQueryData<Rows>(queryKey, (rows) => rows && change(rows), { updatedAt });
}
