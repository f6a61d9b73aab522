// Registers the channels that the background sync may read. In a separate file, because channels are shown before the
// sync is loaded.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { ChannelSyncContext } from './types.ts';

type Contexts = Map<ChannelId, ChannelSyncContext>;

/** Visible channels. */
export const liveContexts: Contexts = new Map();
/** Channels whose history is fetched in the background. */
export const historyContexts: Contexts = new Map();

export const setChannelSyncContext = (channelIdHex: ChannelId, context: ChannelSyncContext): Release =>
  hold(liveContexts, channelIdHex, context);

export const setChannelHistoryContext = (channelIdHex: ChannelId, context: ChannelSyncContext): Release =>
  hold(historyContexts, channelIdHex, context);

function hold(contexts: Contexts, channelIdHex: ChannelId, context: ChannelSyncContext): Release {
  contexts.set(channelIdHex, context);
  return () => {
    if (contexts.get(channelIdHex) === context) contexts.delete(channelIdHex);
  };
}
