import { bytesToHex } from '@noble/hashes/utils.js';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { translate } from '#src/i18n/translate.ts';
import { wrapEpochKey } from '#src/community/protocol/blobs/key-blobs.ts';
import { buildRekeyRumors } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { epochKeyCommitment } from '#src/community/protocol/keys/entity-ids.ts';
import { deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { ChannelKey, EditionAuthority } from '#src/community/protocol/types.ts';
import { announcePart, partBudget } from '#src/community/sync/rekey/announce-part.ts';
import { encryptForMembers } from '#src/community/sync/rekey/encrypt-for-members.ts';
import type { CommunityAccess } from '../community-access.ts';

const NOT_ACCEPTED = {
  id: 'useRekey.noRelayAcceptedKeyDelivery',
  defaultMessage: "No relay accepted the channel's key.",
};

export interface ChannelKeyDelivery {
  /** The first key of a channel that is new or was public. */
  readonly key: Pick<ChannelKey, 'id' | 'key' | 'epoch'>;
  /** Includes the sender, whose other devices need the key. */
  readonly recipients: readonly Pubkey[];
  readonly authority?: EditionAuthority | undefined;
}

/** Sends a channel's first key to its readers. Rejects unless every part of the delivery is accepted by a relay. */
export async function deliverChannelKey(
  access: Pick<CommunityAccess, 'community' | 'pool' | 'user'>,
  { authority, key: { epoch, id, key }, recipients }: ChannelKeyDelivery,
): Promise<void> {
  const { community, user } = access;
  const scopeHex = bytesToHex(id);
  const members = [...new Set([user.pubkey, ...recipients])];
  const plain = wrapEpochKey(id, epoch, key);
  const blobs = await encryptForMembers(user, members, scopeHex, epoch, () => plain);
  const prevEpoch = epoch - 1n;
  // Until now, the channel used the community's root as its key.
  const prevCommit = bytesToHex(epochKeyCommitment(prevEpoch, community.root));
  const step = { scopeHex, newEpoch: epoch, prevEpoch, prevCommit };
  const stream = deriveRekeyPseudonymKey(community.root, id, epoch);
  const budget = await partBudget(community);
  for (const rumor of buildRekeyRumors(user.pubkey, step, blobs, nowMs(), authority, { budget })) {
    await announcePart(access, community, rumor, stream, translate(NOT_ACCEPTED));
  }
}
