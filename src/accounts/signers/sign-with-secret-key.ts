import { getEventHash } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { signatureEngine } from '#src/core/relay/signature-engine.ts';

/** `pubkey` must match the secret key. It is an argument because computing it costs as much as signing. */
export function signWithSecretKey(
  { kind, created_at, tags, content }: EventTemplate,
  secretKey: Uint8Array,
  pubkey: string,
): NostrEvent {
  const rumor = { pubkey, created_at, kind, tags, content };
  const id = getEventHash(rumor);
  const sig = signatureEngine().sign({ hash: id, sk: secretKey });
  if (sig === null) throw new Error('This secret key can not sign.');
  return { ...rumor, id, sig };
}
