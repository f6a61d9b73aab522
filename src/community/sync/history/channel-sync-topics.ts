// The topics under which the background sync keeps channels current.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { CHANNEL_HISTORY_PREFIX, CHANNEL_SYNC_PREFIX } from '#src/core/names/wire-scopes.ts';
import { forceSyncTopic, registerSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import { historyContexts, liveContexts } from './channel-contexts.ts';
import { resetChannelRounds, syncChannelRound } from './sync-channel-round.ts';
import type { ChannelRoundOptions } from './types.ts';
import { forgetOpenedWraps } from './wrap-intake.ts';

const VISIBLE_ROUND: ChannelRoundOptions = { bridgePages: 20, olderPages: 2, inBackground: false };
const HISTORY_ROUND: ChannelRoundOptions = { bridgePages: 10, olderPages: 4, inBackground: true };

export function startChannelSync(): Release {
  registerSyncTopic(CHANNEL_SYNC_PREFIX, {
    minIntervalMs: 30_000,
    staleAfterMs: 300_000,
    handler: ({ topic, signal }) => {
      const context = liveContexts.get(topic.slice(CHANNEL_SYNC_PREFIX.length) as ChannelId);
      if (!context) throw new Error(`no channel sync context for ${topic}`);
      return syncChannelRound(context, signal, VISIBLE_ROUND);
    },
  });
  registerSyncTopic(CHANNEL_HISTORY_PREFIX, {
    minIntervalMs: 5_000,
    staleAfterMs: 10_800_000,
    unmeteredOnly: true,
    dutyCycle: 0.2,
    handler: async ({ topic, signal }) => {
      const channelIdHex = topic.slice(CHANNEL_HISTORY_PREFIX.length) as ChannelId;
      const context = liveContexts.get(channelIdHex) ?? historyContexts.get(channelIdHex);
      if (!context) throw new Error(`no channel history context for ${topic}`);
      const { more, progressed, mostlyUnopened } = await syncChannelRound(context, signal, HISTORY_ROUND);
      if (!signal.aborted && more && progressed && !mostlyUnopened) forceSyncTopic(topic);
    },
  });
  return registerExitReset('channel sync', clearChannelSyncContexts);
}

export function clearChannelSyncContexts(): void {
  liveContexts.clear();
  historyContexts.clear();
  resetChannelRounds();
  forgetOpenedWraps();
}
