import type { ChannelId } from '#src/core/contracts/ids.ts';
import { isMeteredConnection } from '#src/core/sync/metered-connection.ts';
import { isReturnVisit } from '#src/core/sync/return-visit.ts';
import { isWholeSince } from './scope-cursor.ts';
import { noteHistories } from './unfinished-histories.ts';
import { loadScopeCursors } from './update-scope-cursor.ts';

/** Continues where the last page of each stopped. */
export async function resumeHistories(channelIds: readonly ChannelId[]): Promise<void> {
  const cursors = await loadScopeCursors(channelIds);
  const unfinished = channelIds
    .map((channelId, at) => [channelId, cursors[at]] as const)
    .filter(([, cursor]) => !cursor || !isWholeSince(cursor, 0));
  // Returning users usually have messages of all channels. If one has never been read, it is new, or the browser has
  // deleted the database. Its unread mark is wrong until then.
  const isOverdue = isReturnVisit() && !isMeteredConnection();
  noteHistories(
    unfinished.map(([channelId, cursor]) => [
      channelId,
      { goesOn: true, isBroken: cursor ? Boolean(cursor.bridge) : isOverdue },
    ]),
  );
}
