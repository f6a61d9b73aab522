// The two layers around a message for one reader (NIP-59): a seal, signed by its author, and a wrap, signed by a key that
// exists for it alone. So no relay sees who writes, nor when.
import { generateSecretKey } from 'nostr-tools/pure';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Cipher, Signer } from '#src/core/contracts/signer.ts';
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { GIFT_WRAP_JITTER_SECS, GIFT_WRAP_KIND, SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { encryptNip44, MAX_TEXT_BYTES } from '#src/core/nostr/nip44.ts';
import { finalizeWithPow } from './proof-of-work.ts';

/** Some extensions only sign. What that means for the person, the caller says. */
export const canSeal = (signer: Signer): signer is Signer & { readonly nip44: Cipher } => signer.nip44 !== undefined;

export async function sealFor(
  reader: string,
  rumor: object,
  signer: Signer & { readonly nip44: Cipher },
  tags: string[][] = [],
): Promise<NostrEvent> {
  const content = await signer.nip44.encrypt(reader, encryptable(rumor));
  return signer.signEvent({ kind: SEAL_KIND, content, tags, created_at: someTimeAgo() });
}

export interface GiftWrapOptions {
  readonly kind?: number;
  /** After the one that names the reader. */
  readonly tags?: readonly string[][];
  readonly createdAt?: number;
  /** How much proof of work the reader asks for. */
  readonly powBits?: number | undefined;
}

export function giftWrapFor(
  reader: string,
  seal: NostrEvent,
  { createdAt = someTimeAgo(), kind = GIFT_WRAP_KIND, powBits, tags = [] }: GiftWrapOptions = {},
): Promise<NostrEvent> {
  const secretKey = generateSecretKey();
  const content = encryptNip44(getConversationKey(secretKey, reader), encryptable(seal));
  return finalizeWithPow({ kind, content, tags: [['p', reader], ...tags], created_at: createdAt }, secretKey, powBits);
}

/** NIP-44 takes no longer text. A seal is a third longer than what is in it, so it can fail where its rumor did not. */
function encryptable(event: object): string {
  const json = JSON.stringify(event);
  if (new TextEncoder().encode(json).length > MAX_TEXT_BYTES) throw new Error('Message is too large to encrypt.');
  return json;
}

/** Drawn anew for each layer, so that no two dates belong together. */
const someTimeAgo = (): number => nowSeconds() - Math.floor(Math.random() * GIFT_WRAP_JITTER_SECS);
