import type { ChannelId } from '#src/core/contracts/ids.ts';

/** Skips rows without a channel. */
export function rowsByChannel<Row extends { readonly channelIdHex?: ChannelId }>(
  rows: readonly Row[],
): Map<ChannelId, Row[]> {
  const byChannel = new Map<ChannelId, Row[]>();
  for (const row of rows) {
    if (!row.channelIdHex) continue;
    const ofChannel = byChannel.get(row.channelIdHex);
    if (ofChannel) ofChannel.push(row);
    else byChannel.set(row.channelIdHex, [row]);
  }
  return byChannel;
}
