import { hexToBytes } from '@noble/hashes/utils.js';
import { sleep } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { isSyncStopped } from '#src/core/sync/sync-scheduler.ts';
import { buildAccessDeliveries, type DeliveredKey } from '#src/community/protocol/blobs/access-delivery.ts';
import { wrapEpochKey } from '#src/community/protocol/blobs/key-blobs.ts';
import type { Community, StreamRumor } from '#src/community/protocol/types.ts';
import { encryptForMembers } from '../../rekey/encrypt-for-members.ts';
import { accessStreamOf } from '../../rekey/read-access-deliveries.ts';
import { sendKeyRumor } from '../../rekey/send-key-rumor.ts';
import type { KeyAccess } from '../../rekey/types.ts';

const RETRY_MS = [500, 1_000];

/** Deliveries of a key, encrypted for each of these members. */
export async function buildKeyDeliveries(
  user: SignedInUser,
  delivered: Omit<DeliveredKey, 'epoch'> & { readonly epoch: number | bigint },
  key: Uint8Array,
  recipients: readonly Pubkey[],
): Promise<StreamRumor[]> {
  const { scopeIdHex } = delivered;
  const epoch = BigInt(delivered.epoch);
  const plain = wrapEpochKey(hexToBytes(scopeIdHex), epoch, key);
  const blobs = await encryptForMembers(user, recipients, scopeIdHex, epoch, () => plain);
  return buildAccessDeliveries(user.pubkey, { ...delivered, epoch }, recipients, blobs);
}

/** Rejects if any part was accepted by no relay, because writers would wait for it. */
export async function publishWriterDeliveries(
  { pool, user }: KeyAccess,
  community: Community,
  channelId: ChannelId,
  rumors: readonly StreamRumor[],
): Promise<void> {
  const streamKey = accessStreamOf(community, channelId);
  for (const rumor of rumors) {
    let isTaken = false;
    for (const pauseMs of [0, ...RETRY_MS]) {
      if (isSyncStopped()) throw new Error('sync halted');
      await sleep(pauseMs);
      isTaken = (await sendKeyRumor(pool, community.relays, user.signer, rumor, streamKey)) !== undefined;
      if (isTaken) break;
    }
    if (!isTaken) throw new Error('no relay took the writer delivery');
  }
}
