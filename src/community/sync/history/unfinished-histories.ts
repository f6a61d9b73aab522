// Channels whose older messages are not all on the device yet. They are fetched a step at a time, one channel after the
// other: a page on which nothing happens is to be idle.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { AWAITED_HISTORY_TOPIC, OLDER_HISTORY_TOPIC } from '#src/core/names/wire-scopes.ts';
import { forceSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import { liveContexts } from './channel-contexts.ts';
import { isWholeSince } from './scope-cursor.ts';
import { loadScopeCursor } from './scope-cursor-store.ts';

/** The one whose turn is next comes first. */
const unfinished = new Set<ChannelId>();
/** Those in which messages are missing between others, so that nobody knows what is unread. */
const broken = new Set<ChannelId>();
/** Those that somebody waits for, a list for each of them. */
const awaited = new Set<readonly ChannelId[]>();

export function forgetHistories(): void {
  unfinished.clear();
  broken.clear();
}

/** The next channel, which then goes to the end of the row. */
export const takeTurn = (): ChannelId | undefined => moveBack([...unfinished][0]);

/** The same among those that can't wait. A gap on the screen has every other turn: its relays may be out of reach. */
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

export function noteHistory(
  channelId: ChannelId,
  { goesOn, isBroken = false }: { readonly goesOn: boolean; readonly isBroken?: boolean },
): void {
  if (goesOn) unfinished.add(channelId);
  else unfinished.delete(channelId);
  if (isBroken) broken.add(channelId);
  else broken.delete(channelId);
  if (unfinished.size > 0) forceSyncTopic(OLDER_HISTORY_TOPIC);
  hurry();
}

/** Goes on where the last page was closed. */
export async function resumeHistory(channelId: ChannelId): Promise<void> {
  const cursor = await loadScopeCursor(channelId);
  if (!cursor || !isWholeSince(cursor, 0)) noteHistory(channelId, { goesOn: true, isBroken: Boolean(cursor?.bridge) });
}

/** Until the release, these get one step after the other, without the long pauses. */
export function awaitHistories(channelIds: readonly ChannelId[]): Release {
  awaited.add(channelIds);
  hurry();
  return () => void awaited.delete(channelIds);
}

function hurry(): void {
  if ([...unfinished].some(isAwaited)) forceSyncTopic(AWAITED_HISTORY_TOPIC);
}
