// Channels whose older messages are not all on the device yet. They are fetched a step at a time, one channel after the
// other: a page on which nothing happens is to be idle.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { channelHistoryTopic, OLDER_HISTORY_TOPIC } from '#src/core/names/wire-scopes.ts';
import { forceSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import { loadScopeCursor } from './scope-cursor-store.ts';

/** The one whose turn is next comes first. */
const unfinished = new Set<ChannelId>();
/** Those that somebody waits for, a list for each of them. */
const awaited = new Set<readonly ChannelId[]>();

export const forgetHistories = (): void => unfinished.clear();

/** The next channel, which then goes to the end of the row. */
export function takeTurn(): ChannelId | undefined {
  const [channelId] = unfinished;
  if (channelId && unfinished.delete(channelId)) unfinished.add(channelId);
  return channelId;
}

export function noteHistory(channelId: ChannelId, goesOn: boolean): void {
  if (goesOn) unfinished.add(channelId);
  else unfinished.delete(channelId);
  if (unfinished.size > 0) forceSyncTopic(OLDER_HISTORY_TOPIC);
  if ([...awaited].some((channelIds) => channelIds.includes(channelId))) hurry([channelId]);
}

/** Goes on where the last page was closed. */
export async function resumeHistory(channelId: ChannelId): Promise<void> {
  const cursor = await loadScopeCursor(channelId);
  if (cursor && cursor.newest > 0 && (!cursor.exhausted || cursor.bridge)) noteHistory(channelId, true);
}

/** Until the release, these get one step after the other, without the long pauses. */
export function awaitHistories(channelIds: readonly ChannelId[]): Release {
  awaited.add(channelIds);
  hurry(channelIds);
  return () => void awaited.delete(channelIds);
}

function hurry(channelIds: readonly ChannelId[]): void {
  for (const id of channelIds) if (unfinished.has(id)) forceSyncTopic(channelHistoryTopic(id));
}
