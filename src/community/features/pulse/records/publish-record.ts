import { nowMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import type { CommunityAccess } from '#src/community/admin/community-access.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { APP_DATA_KIND, ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import { sendToRelays } from '#src/community/sync/rekey/send-key-rumor.ts';
import { HOUR_LIFETIME_SECS, type PulseRecord, pulseRecordJson, pulseTag, pulseWriteKey } from './pulse-record.ts';

export interface RecordAccess extends Pick<CommunityAccess, 'community' | 'pool' | 'user'> {
  /** The device's own store. */
  readonly store: Promise<EventStore>;
}

/** Resolves to `false` if no relay has accepted the record. */
export async function publishPulseRecord(
  { community, pool, store, user }: RecordAccess,
  record: PulseRecord,
): Promise<boolean> {
  const streamKey = pulseWriteKey(community, record.type);
  const wrap = await wrapPulseRecord(record, { communityId: community.idHex, streamKey, user, ms: nowMs() });
  const release = lendStreamAuthKeys([streamKey], community.relays);
  const isOut = await sendToRelays(pool, community.relays, wrap).finally(release);
  if (!isOut) return false;
  // If storing fails, the record can be fetched from the relays later.
  await store.then((kept) => kept.event(wrap)).catch(() => {});
  return true;
}

export interface RecordEnvelope extends Pick<RecordAccess, 'user'> {
  readonly communityId: CommunityId;
  readonly streamKey: StreamKey;
  /** When the record is written. */
  readonly ms: number;
}

export async function wrapPulseRecord(
  record: PulseRecord,
  { communityId, ms, streamKey, user }: RecordEnvelope,
): Promise<NostrEvent> {
  const rumor = buildStreamRumor({
    kind: APP_DATA_KIND,
    content: pulseRecordJson(communityId, record),
    tags: [['d', pulseTag(record.type)]],
    pubkey: user.pubkey,
    ms,
  });
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, streamKey, user.signer);
  const lifetime = record.type === 'hour' ? { expiration: record.start + HOUR_LIFETIME_SECS } : {};
  return wrapStreamSeal(seal, streamKey, Math.floor(ms / 1000), lifetime);
}
