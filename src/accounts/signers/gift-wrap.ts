// The two layers around a message for one recipient (NIP-59): a seal, signed by the author, and a wrap, signed by a key
// that is used only once. So relays don't see who writes, or when.
import { generateSecretKey } from 'nostr-tools/pure';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Cipher, Signer } from '#src/core/contracts/signer.ts';
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { GIFT_WRAP_JITTER_SECS, GIFT_WRAP_KIND, SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { encryptNip44, MAX_TEXT_BYTES } from '#src/core/nostr/nip44.ts';
import { finalizeWithPow } from './proof-of-work.ts';

/** Some extensions can only sign. The caller has to tell the user what that means. */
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
  /** Added after the tag that names the recipient. */
  readonly tags?: readonly string[][];
  readonly createdAt?: number;
  /** The proof of work that the recipient requires, in bits. */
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

/**
 * NIP-44 can't encrypt longer texts. A seal is a third longer than its content, so it can fail even if the rumor did
 * not.
 */
function encryptable(event: object): string {
  const json = JSON.stringify(event);
  if (new TextEncoder().encode(json).length > MAX_TEXT_BYTES) throw new Error('Message is too large to encrypt.');
  return json;
}

/** Random for each layer, so that timestamps can't be matched. */
const someTimeAgo = (): number => nowSeconds() - Math.floor(Math.random() * GIFT_WRAP_JITTER_SECS);
