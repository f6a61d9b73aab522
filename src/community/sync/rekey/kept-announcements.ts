import type { CommunityId } from '#src/core/contracts/ids.ts';
import { announcementKey } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { placeOf } from '../restore/types.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';

/** As its author has signed it, for the day on which relays have lost it. */
export async function keepAnnouncement(idHex: CommunityId, { rumorId, seal, streamPk }: OpenedRumorRow): Promise<void> {
  const { kv } = getLocalDb();
  const key = announcementKey(idHex, placeOf(streamPk, rumorId));
  // They are long.
  if (!(await kv.get(key))) await kv.set(key, seal).catch(() => {}); // The next check tries again.
}

/** Members who are locked out can have relays delete it immediately, and then no other device has it. */
export async function keepOwnAnnouncement(idHex: CommunityId, sent: OpenedRumorRow): Promise<void> {
  await ingestPlaneRumors(idHex, [sent], 'rekey');
  await keepAnnouncement(idHex, sent);
}
