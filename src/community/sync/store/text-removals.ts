// Removes deleted messages from the search pages on the device and in memory.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { textPageKey } from '#src/core/names/text-page-keys.ts';
import { Listeners } from '#src/core/listeners.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';

/** Each span is a quarter of the next longer one, up to the longest, which covers all time. */
export const QUARTERS = 4;
export const ALL_TIME_SECS = 4 ** 16;
/** Some hours. Pages for shorter spans aren't stored. */
export const SHORTEST_KEPT_SECS = 4 ** 7;

type Removed = readonly Pick<Rumor, 'id' | 'created_at'>[];

/** Notifies indexes in memory. */
export const textRemovals = new Listeners<[communityIdHex: CommunityId, removed: Removed]>();

export async function forgetTexts(communityIdHex: CommunityId, removed: Removed): Promise<void> {
  textRemovals.notify(communityIdHex, removed);
  const keys = new Set<string>();
  for (const { created_at: secs } of removed) {
    for (let length = SHORTEST_KEPT_SECS; length <= ALL_TIME_SECS; length *= QUARTERS) {
      keys.add(textPageKey(communityIdHex, { since: secs - (secs % length), length }));
    }
  }
  const { kv } = getLocalDb();
  await Promise.all(Array.from(keys, (key) => kv.delete(key)));
}
