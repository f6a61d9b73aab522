import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { ENCRYPTED_SEAL_KIND } from '../kinds.ts';
import type { SealKind, StreamKey, StreamRumor } from '../types.ts';
import { encryptForStream, requireEncryptable } from './stream-cipher.ts';
import { StreamError } from './stream-error.ts';

/** Placeholders with the length of the fields that the signer adds. */
const UNSIGNED = { pubkey: '0'.repeat(64), id: '0'.repeat(64), sig: '0'.repeat(128) };

/** Signs a rumor as its author. Validates everything first, because the signer may prompt the user. */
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
  // If the user has switched accounts in the signer's own app, members couldn't open the seal.
  if (seal.pubkey !== pubkey) {
    throw new StreamError('author-mismatch', "rumor author does not match the seal's signer");
  }
  return seal;
}
