import { nowMs } from '#src/core/clock.ts';
import { PLANE_SCOPES } from '#src/core/names/wire-scopes.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import type { CommunityAccess } from '#src/community/admin/community-access.ts';
import {
  type AppDataId,
  appDataLabel,
  currentAppDataStreamKey,
} from '#src/community/protocol/app-data/app-data-streams.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { APP_DATA_KIND } from '#src/community/protocol/kinds.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { sendToRelays } from '#src/community/sync/rekey/send-key-rumor.ts';
import { ingestPlaneRumors } from '#src/community/sync/store/store-rumors.ts';

/**
 * `content` is published together with the ids that every entry has. `expiration`: when relays and devices delete the
 * entry, in unix seconds. Resolves to false if no relay accepted it.
 */
export async function publishAppData(
  { community, pool, user }: Pick<CommunityAccess, 'community' | 'pool' | 'user'>,
  appId: AppDataId,
  content: Readonly<Record<string, unknown>>,
  expiration?: number,
): Promise<boolean> {
  const { idHex, relays } = community;
  const streamKey = currentAppDataStreamKey(community, appId);
  await relayTimeSettled();
  const rumor = buildStreamRumor({
    kind: APP_DATA_KIND,
    content: JSON.stringify({ app: appId, community: idHex, ...content }),
    tags: [['d', appDataLabel(appId, idHex)], ...(expiration ? [['expiration', String(expiration)]] : [])],
    pubkey: user.pubkey,
    ms: nowMs(),
  });
  const wrap = await wrapGuestbookRumor(rumor, streamKey, user.signer, { expiration });
  if (!(await sendToRelays(pool, relays, wrap))) return false;
  await ingestPlaneRumors(idHex, [openStreamRumor(wrap, streamKey)], 'appData');
  announceWireScopes([PLANE_SCOPES.appData(idHex)]);
  return true;
}
