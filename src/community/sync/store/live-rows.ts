// Sends new rows to open channels before they are stored.
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { ListenersByKey } from '#src/core/listeners.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import { rowsByChannel } from './rows-by-channel.ts';

type Rows = readonly OpenedRumorRow[];

const arrivals = new ListenersByKey<ChannelId, [rows: Rows]>();
/** Rows that were sent to channels but aren't in the store yet. */
const live = new Map<ChannelId, Map<EventId, OpenedRumorRow>>();

export const subscribeChannelRumors = (channelIdHex: ChannelId, listener: (rows: Rows) => void): Release =>
  arrivals.subscribe(channelIdHex, listener);

export const hasChannelListeners = (channelIdHex: ChannelId): boolean => arrivals.has(channelIdHex);

export const liveChannelRumors = (channelIdHex: ChannelId): OpenedRumorRow[] => [
  ...(live.get(channelIdHex)?.values() ?? []),
];

/** Sends each open channel its rows. Call the returned function once they can be read from the store. */
export function handOutRows(rows: Rows): Release {
  if (arrivals.keys.length === 0) return () => {};
  const handedOut = rowsByChannel(rows.filter(({ rumorId }) => !isRemovedMessage(rumorId)));
  for (const [channelIdHex, ofChannel] of handedOut) {
    if (!arrivals.has(channelIdHex)) continue;
    const pending = live.get(channelIdHex) ?? new Map<EventId, OpenedRumorRow>();
    live.set(channelIdHex, pending);
    for (const row of ofChannel) pending.set(row.rumorId, row);
    arrivals.notify(channelIdHex, ofChannel);
  }
  return () => {
    for (const [channelIdHex, ofChannel] of handedOut) {
      const pending = live.get(channelIdHex);
      for (const { rumorId } of ofChannel) pending?.delete(rumorId);
      if (pending?.size === 0) live.delete(channelIdHex);
    }
  };
}

export const resetLiveRows = (): void => live.clear();
