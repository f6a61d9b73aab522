import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { type StreamWrapOptions, wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { StreamKey, StreamRumor } from '#src/community/protocol/types.ts';

export async function wrapGuestbookRumor(
  rumor: StreamRumor,
  streamKey: StreamKey,
  signer: Signer,
  options?: StreamWrapOptions,
): Promise<NostrEvent> {
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, streamKey, signer);
  return wrapStreamSeal(seal, streamKey, nowSeconds(), options);
}
