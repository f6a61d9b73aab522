import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { translate } from '#src/i18n/translate.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { PLAIN_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';

const NO_WRITE_KEY = {
  id: 'tavrineControl.noWriteKey',
  defaultMessage: "This device doesn't have the key that staff need for this. Ask a moderator to send it again.",
};

/** The key for the community's next edition. Throws for members with read access only. */
export function controlWriteKey(community: Community): StreamKey & { readonly sk: Uint8Array } {
  const key = currentControlStreamKey(community);
  const { sk } = key;
  if (!sk) throw new Error(translate(NO_WRITE_KEY));
  return { ...key, sk };
}

/** Wraps an edition. Uses a plain seal, so that the edition can be carried over to a new root. */
export async function wrapControlEdition(
  rumor: StreamRumor,
  streamKey: StreamKey,
  signer: Pick<Signer, 'signEvent'>,
): Promise<NostrEvent> {
  // Dated after signing, because the signer may have prompted the user.
  return wrapStreamSeal(await sealStreamRumor(rumor, PLAIN_SEAL_KIND, streamKey, signer), streamKey, nowSeconds());
}
