import type { QueryClient } from '@tanstack/react-query';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveDissolvedStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { CONTROL_EDITION_KIND, EDITION, PLAIN_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { StreamRumor } from '#src/community/protocol/types.ts';
import { writeDissolvedAt } from './dissolution.ts';
import { dissolvedQueryKey } from './use-community-dissolved.ts';

/** Also updates all screens on this device. */
export async function markCommunityDissolved(queryClient: QueryClient, idHex: CommunityId, ms: number): Promise<void> {
  queryClient.setQueryData(dissolvedQueryKey(idHex), ms);
  await writeDissolvedAt(idHex, ms);
}

/** Dated in whole seconds, without an "ms" tag. */
const buildDissolveMarker = (owner: Pubkey, communityId: CommunityId, createdAtSecs = nowSeconds()): StreamRumor =>
  buildStreamRumor({
    kind: CONTROL_EDITION_KIND,
    content: '',
    tags: [
      ['vsk', EDITION.dissolved],
      ['eid', communityId],
    ],
    pubkey: owner,
    createdAtSecs,
  });

/** Builds the wrapped marker. The caller publishes it. */
export async function sendDissolveMarker(
  communityId: CommunityId,
  owner: Pubkey,
  signer: Pick<Signer, 'signEvent'>,
): Promise<NostrEvent> {
  const streamKey = deriveDissolvedStreamKey(parseHex32(communityId));
  const seal = await sealStreamRumor(buildDissolveMarker(owner, communityId), PLAIN_SEAL_KIND, streamKey, signer);
  return wrapStreamSeal(seal, streamKey, nowSeconds());
}
