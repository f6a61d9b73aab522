import type { CommunityId } from '#src/core/contracts/ids.ts';
import { announcementKey } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { placeOf } from '../restore/types.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';

/** Stores an announcement with its author's signature, in case relays lose it. */
export async function keepAnnouncement(idHex: CommunityId, { rumorId, seal, streamPk }: OpenedRumorRow): Promise<void> {
  const { kv } = getLocalDb();
  const key = announcementKey(idHex, placeOf(streamPk, rumorId));
  // Announcements are large, so existing ones aren't stored again.
  if (!(await kv.get(key))) await kv.set(key, seal).catch(() => {}); // The next check tries again.
}

/**
 * Stored immediately, because people who were locked out can have relays delete it before any other device has received
 * it.
 */
export async function keepOwnAnnouncement(idHex: CommunityId, sent: OpenedRumorRow): Promise<void> {
  await ingestPlaneRumors(idHex, [sent], 'rekey');
  await keepAnnouncement(idHex, sent);
}
