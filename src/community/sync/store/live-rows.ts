// Open channels hear of new rows before they are stored.
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import { rowsByChannel } from './rows-by-channel.ts';

type Rows = readonly OpenedRumorRow[];

const listeners = new Map<ChannelId, Set<(rows: Rows) => void>>();
/** Handed out, and not yet in the store. */
const live = new Map<ChannelId, Map<EventId, OpenedRumorRow>>();

export function subscribeChannelRumors(channelIdHex: ChannelId, listener: (rows: Rows) => void): Release {
  const own = (rows: Rows) => listener(rows);
  const ofChannel = listeners.get(channelIdHex) ?? new Set();
  listeners.set(channelIdHex, ofChannel.add(own));
  return () => {
    if (ofChannel.delete(own) && ofChannel.size === 0) listeners.delete(channelIdHex);
  };
}

export const hasChannelListeners = (channelIdHex: ChannelId): boolean => listeners.has(channelIdHex);

export const liveChannelRumors = (channelIdHex: ChannelId): OpenedRumorRow[] => [
  ...(live.get(channelIdHex)?.values() ?? []),
];

/** Gives each open channel its rows. The release is for when they can be read from the store. */
export function handOutRows(rows: Rows): Release {
  if (listeners.size === 0) return () => {};
  const handedOut = rowsByChannel(rows.filter(({ rumorId }) => !isRemovedMessage(rumorId)));
  for (const [channelIdHex, ofChannel] of handedOut) {
    const listening = listeners.get(channelIdHex);
    if (!listening) continue;
    const pending = live.get(channelIdHex) ?? new Map<EventId, OpenedRumorRow>();
    live.set(channelIdHex, pending);
    for (const row of ofChannel) pending.set(row.rumorId, row);
    for (const listener of listening) {
      try {
        listener(ofChannel);
      } catch (error) {
        console.error(error);
      }
    }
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
