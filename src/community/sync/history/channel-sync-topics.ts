// The topics with which the background sync keeps channels up to date.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import {
  AWAITED_HISTORY_TOPIC,
  CHANNEL_HISTORY_PREFIX,
  CHANNEL_SYNC_PREFIX,
  channelHistoryTopic,
  OLDER_HISTORY_TOPIC,
} from '#src/core/names/wire-scopes.ts';
import { isMeteredConnection } from '#src/core/sync/metered-connection.ts';
import { forceSyncTopic, registerSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import { onWireHole } from '#src/core/wire/wire-holes.ts';
import { historyContexts, liveContexts } from './channel-contexts.ts';
import { keepWireHole } from './keep-wire-hole.ts';
import { resetChannelRounds, syncChannelRound } from './sync-channel-round.ts';
import type { ChannelRoundOptions, ChannelSyncContext } from './types.ts';
import { forgetHistories, noteHistory, takeAwaitedTurn, takeTurn } from './unfinished-histories.ts';
import { forgetOpenedWraps } from './wrap-intake.ts';

const VISIBLE_ROUND: ChannelRoundOptions = { bridgePages: 20, olderPages: 2, inBackground: false, passesFloods: true };
const HISTORY_ROUND: ChannelRoundOptions = { bridgePages: 10, olderPages: 4, inBackground: true };
const OLDER_ROUND: ChannelRoundOptions = { ...HISTORY_ROUND, olderPages: 5, olderOnly: true };

export function startChannelSync(): Release {
  registerSyncTopic(CHANNEL_SYNC_PREFIX, {
    minIntervalMs: 1_000,
    staleAfterMs: 300_000,
    handler: ({ topic, signal }) => {
      const context = liveContexts.get(topic.slice(CHANNEL_SYNC_PREFIX.length) as ChannelId);
      if (!context) throw new Error(`no channel sync context for ${topic}`);
      return readHistory(context, signal, VISIBLE_ROUND);
    },
  });
  registerSyncTopic(CHANNEL_HISTORY_PREFIX, {
    minIntervalMs: 5_000,
    staleAfterMs: 10_800_000,
    unmeteredOnly: true,
    dutyCycle: 0.2,
    handler: ({ topic, signal }) =>
      readHistory(historyContextOf(topic.slice(CHANNEL_HISTORY_PREFIX.length) as ChannelId), signal, HISTORY_ROUND),
  });
  registerSyncTopic(AWAITED_HISTORY_TOPIC, {
    minIntervalMs: 250,
    staleAfterMs: 10_800_000,
    handler: ({ topic, signal }) => readNext(topic, takeAwaitedTurn(), signal),
  });
  registerSyncTopic(OLDER_HISTORY_TOPIC, {
    // Each step wakes the page and causes garbage, so a few large ones are cheaper than many small ones.
    minIntervalMs: 120_000,
    staleAfterMs: 10_800_000,
    unmeteredOnly: true,
    handler: ({ topic, signal }) => readNext(topic, takeTurn(), signal),
  });
  const releases = [registerExitReset('channel sync', clearChannelSyncContexts), onWireHole(keepWireHole)];
  return () => {
    for (const release of releases) release();
  };
}

async function readNext(topic: string, channelIdHex: ChannelId | undefined, signal: AbortSignal): Promise<void> {
  if (!channelIdHex) return;
  // Schedules the next one first, in case this channel can't be reached.
  forceSyncTopic(topic);
  const isShown = topic === AWAITED_HISTORY_TOPIC && liveContexts.has(channelIdHex);
  const passesFloods = isShown && !isMeteredConnection();
  await readHistory(historyContextOf(channelIdHex), signal, { ...OLDER_ROUND, passesFloods });
}

function historyContextOf(channelIdHex: ChannelId): ChannelSyncContext {
  const context = liveContexts.get(channelIdHex) ?? historyContexts.get(channelIdHex);
  if (!context) throw new Error(`no channel history context for ${channelHistoryTopic(channelIdHex)}`);
  return context;
}

async function readHistory(
  context: ChannelSyncContext,
  signal: AbortSignal,
  options: ChannelRoundOptions,
): Promise<void> {
  const { hasGap, more, mostlyUnopened, progressed } = await syncChannelRound(context, signal, options);
  if (signal.aborted) return;
  const goesOn = more && progressed && (hasGap || !mostlyUnopened);
  noteHistory(context.channel.idHex, { goesOn, isBroken: hasGap });
}

export function clearChannelSyncContexts(): void {
  liveContexts.clear();
  historyContexts.clear();
  forgetHistories();
  resetChannelRounds();
  forgetOpenedWraps();
}
