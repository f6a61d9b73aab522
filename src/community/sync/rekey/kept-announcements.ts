import type { CommunityId } from '#src/core/contracts/ids.ts';
import { announcementKey } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { placeOf } from '../restore/types.ts';

/** As its author has signed it, for the day on which relays have lost it. */
export async function keepAnnouncement(idHex: CommunityId, { rumorId, seal, streamPk }: OpenedRumorRow): Promise<void> {
  const { kv } = getLocalDb();
  const key = announcementKey(idHex, placeOf(streamPk, rumorId));
  // They are long.
  if (!(await kv.get(key))) await kv.set(key, seal).catch(() => {}); // The next look tries again.
}
