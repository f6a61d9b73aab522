import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { CommunityAccess } from '#src/community/admin/community-access.ts';
import { type AppDataId, appDataLabel, appDataStreamKey } from '#src/community/protocol/app-data/app-data-streams.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { buildWrapRetraction, relayOperations, retractWraps } from '#src/community/sync/send/retract-wraps.ts';

const TIMEOUT_MS = 15_000;
/** How much earlier or later than its entry a wrap can be dated. */
const EARLY_SECS = 60;
const LATE_SECS = 600;

/** Deletes an entry from the relays. A relay that can't be reached keeps it. */
export async function retractAppData(
  { community, pool }: Pick<CommunityAccess, 'community' | 'pool'>,
  appId: AppDataId,
  { createdAt, rumorId }: Pick<PlainRumor, 'createdAt' | 'rumorId'>,
  localSecret: Uint8Array | undefined,
): Promise<void> {
  const { heldRoots, idHex, relays } = community;
  const label = appDataLabel(appId, idHex);
  const streams = heldRoots.map(({ epoch, key }) => appDataStreamKey(key, label, epoch));
  const operations = relayOperations(pool);
  const span = { since: createdAt - EARLY_SECS, until: createdAt + LATE_SECS };
  const filter = { kinds: [STREAM_WRAP_KIND], authors: streams.map(({ pk }) => pk), ...span };
  const retractFrom = async (relay: RelayUrl) => {
    const wraps = await operations.query(relay, [filter], AbortSignal.timeout(TIMEOUT_MS));
    for (const stream of streams) {
      const holdsEntry = (wrap: (typeof wraps)[number]) => {
        try {
          return wrap.pubkey === stream.pk && openStreamRumor(wrap, stream).rumorId === rumorId;
        } catch {
          return false;
        }
      };
      const ids = wraps.filter(holdsEntry).map(({ id }) => id);
      if (ids.length === 0) continue;
      const retraction = await buildWrapRetraction(ids, stream.sk!, nowSeconds());
      await operations.publish(relay, retraction, AbortSignal.timeout(TIMEOUT_MS));
    }
  };
  const giveBackKeys = lendStreamAuthKeys(streams, relays);
  await Promise.allSettled(relays.map(retractFrom));
  giveBackKeys();
  // Copies that were sent again have later dates, and are owned by keys of this account.
  await retractWraps(operations, relays, streams, [rumorId], localSecret);
}
