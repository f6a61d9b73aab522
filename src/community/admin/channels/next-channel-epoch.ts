import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { translate } from '#src/i18n/translate.ts';
import { latestRekeyEpochWithin, rekeyAddressEpochs } from '#src/community/protocol/blobs/rekey-rotation.ts';
import { deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Epoch } from '#src/community/protocol/types.ts';
import { nextChannelEpoch } from '#src/community/sync/list/join-material.ts';
import { readRekeyScopes, storedRekeyChunks } from '#src/community/sync/rekey/read-rekey-scopes.ts';
import type { CommunityAccess } from '../community-access.ts';

const EPOCH_UNKNOWN = {
  id: 'useCommunityActions.channelEpochUnknown',
  defaultMessage: "No relay could tell which keys this channel has had, so it wasn't changed. Try again in a moment.",
};
const MAX_ROTATIONS = 64;

/**
 * The next epoch for which the channel has never had a key, even from others. With a wrong epoch, half of the members
 * would hold another key than the rest, so this rejects if no relay answers.
 */
export async function findNextChannelEpoch(
  { community, pool }: Pick<CommunityAccess, 'community' | 'pool'>,
  channelId: Uint8Array,
): Promise<Epoch> {
  const { heldRoots, privateChannels } = community;
  const roots = heldRoots.map(({ key }) => key);
  const epochs = rekeyAddressEpochs(roots, channelId, MAX_ROTATIONS);
  const keys = roots.flatMap((root) =>
    Array.from({ length: MAX_ROTATIONS }, (_, index) => deriveRekeyPseudonymKey(root, channelId, index + 1)),
  );
  const { rows, wholeRelays } = await readRekeyScopes(pool, community, [{ keys }]);
  if (wholeRelays.length === 0) throw new Error(translate(EPOCH_UNKNOWN));
  const channelIdHex = bytesToHex(channelId) as ChannelId;
  // Some of them were already opened by an earlier call.
  const wanted = [...new Set(epochs.values())].map((epoch) => ({ scopeIdHex: channelIdHex, newEpoch: BigInt(epoch) }));
  const known = new Set((await storedRekeyChunks(community, wanted)).map(({ newEpoch }) => Number(newEpoch)));
  const fresh = new Set(rows.map(({ streamPk }) => streamPk));
  const authors = [...epochs].flatMap(([pk, epoch]) => (fresh.has(pk) || known.has(epoch) ? pk : []));
  const latest = latestRekeyEpochWithin(epochs, authors, MAX_ROTATIONS);
  return nextChannelEpoch(privateChannels, channelIdHex, BigInt(latest));
}
