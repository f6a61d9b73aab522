import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { PlainRumor, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { toUnsignedEvent } from '../store/community-store.ts';

/** Signs the same rumor again with the author's key, which is stored on this device. */
export function sealAgain(row: PlainRumor, streamKey: StreamKey, localSecret: Uint8Array): Promise<NostrEvent> {
  const signEvent = async (template: EventTemplate) => signWithSecretKey(template, localSecret, row.author);
  return sealStreamRumor(toUnsignedEvent(row) as StreamRumor, ENCRYPTED_SEAL_KIND, streamKey, { signEvent });
}
