import type { ChannelId } from '#src/core/contracts/ids.ts';
import { isWholeSince } from './scope-cursor.ts';
import { noteHistories } from './unfinished-histories.ts';
import { loadScopeCursors } from './update-scope-cursor.ts';

/** Continues where the last page of each stopped. */
export async function resumeHistories(channelIds: readonly ChannelId[]): Promise<void> {
  const cursors = await loadScopeCursors(channelIds);
  const unfinished = channelIds
    .map((channelId, at) => [channelId, cursors[at]] as const)
    .filter(([, cursor]) => !cursor || !isWholeSince(cursor, 0));
  noteHistories(
    unfinished.map(([channelId, cursor]) => [channelId, { goesOn: true, isBroken: Boolean(cursor?.bridge) }]),
  );
}
