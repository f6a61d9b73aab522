import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { ENCRYPTED_SEAL_KIND } from '../kinds.ts';
import type { SealKind, StreamKey, StreamRumor } from '../types.ts';
import { encryptForStream, requireEncryptable } from './stream-cipher.ts';
import { StreamError } from './stream-error.ts';

/** As long as what the signer adds. */
const UNSIGNED = { pubkey: '0'.repeat(64), id: '0'.repeat(64), sig: '0'.repeat(128) };

/** The author's signature around a rumor. The signer may ask a person, so all that can be refused is refused before. */
export async function sealStreamRumor(
  rumor: StreamRumor,
  sealKind: SealKind,
  streamKey: StreamKey,
  signer: Pick<Signer, 'signEvent'>,
): Promise<NostrEvent> {
  const { kind, tags, created_at, pubkey, id } = rumor;
  const text = JSON.stringify({ kind, content: rumor.content, tags, created_at, pubkey, id });
  const content = sealKind === ENCRYPTED_SEAL_KIND ? encryptForStream(streamKey.convKey, text) : text;
  const template: EventTemplate = { kind: sealKind, content, tags: [], created_at };
  requireEncryptable(JSON.stringify({ ...template, ...UNSIGNED }));
  const seal = await signer.signEvent(template);
  // An account switched in the signer's own app would seal what no member can open.
  if (seal.pubkey !== pubkey) {
    throw new StreamError('author-mismatch', "rumor author does not match the seal's signer");
  }
  return seal;
}
