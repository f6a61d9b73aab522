// The channels that the background sync may read. Whoever shows a channel puts it here, before the sync itself is loaded.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { ChannelSyncContext } from './types.ts';

type Contexts = Map<ChannelId, ChannelSyncContext>;

/** Of channels on the screen. */
export const liveContexts: Contexts = new Map();
/** Of channels whose history is walked in the background. */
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
