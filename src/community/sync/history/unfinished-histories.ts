// Channels whose history isn't complete on this device yet. They are fetched step by step, one channel after another,
// so that an idle page stays idle.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { AWAITED_HISTORY_TOPIC, OLDER_HISTORY_TOPIC } from '#src/core/names/wire-scopes.ts';
import { forceSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import { liveContexts } from './channel-contexts.ts';

/** In order, the next one first. */
const unfinished = new Set<ChannelId>();
/** Channels with missing messages between existing ones, so that unread marks may be wrong. */
const broken = new Set<ChannelId>();
/** The channels that screens are waiting for, one list per screen. */
const awaited = new Set<readonly ChannelId[]>();

export function forgetHistories(): void {
  unfinished.clear();
  broken.clear();
}

/** Returns the next channel and moves it to the end of the queue. */
export const takeTurn = (): ChannelId | undefined => moveBack([...unfinished][0]);

/**
 * Like `takeTurn`, but only for awaited channels. Visible channels with a gap get every other turn at most, because
 * their relays may be unreachable.
 */
export function takeAwaitedTurn(): ChannelId | undefined {
  const urgent = [...unfinished].filter(isAwaited);
  const onScreen = urgent.slice(0, -1).find((id) => broken.has(id) && liveContexts.has(id));
  return moveBack(onScreen ?? urgent[0]);
}

function moveBack(channelId: ChannelId | undefined): ChannelId | undefined {
  if (channelId && unfinished.delete(channelId)) unfinished.add(channelId);
  return channelId;
}

const isAwaited = (channelId: ChannelId): boolean =>
  broken.has(channelId) || [...awaited].some((channelIds) => channelIds.includes(channelId));

interface HistoryProgress {
  readonly goesOn: boolean;
  readonly isBroken?: boolean;
}

export function noteHistories(histories: Iterable<readonly [ChannelId, HistoryProgress]>): void {
  for (const [channelId, { goesOn, isBroken = false }] of histories) {
    if (goesOn) unfinished.add(channelId);
    else unfinished.delete(channelId);
    if (isBroken) broken.add(channelId);
    else broken.delete(channelId);
  }
  if (unfinished.size > 0) forceSyncTopic(OLDER_HISTORY_TOPIC);
  hurry();
}

export const noteHistory = (channelId: ChannelId, progress: HistoryProgress): void =>
  noteHistories([[channelId, progress]]);

/** Reads these channels without long pauses until released. */
export function awaitHistories(channelIds: readonly ChannelId[]): Release {
  awaited.add(channelIds);
  hurry();
  return () => void awaited.delete(channelIds);
}

function hurry(): void {
  if ([...unfinished].some(isAwaited)) forceSyncTopic(AWAITED_HISTORY_TOPIC);
}
