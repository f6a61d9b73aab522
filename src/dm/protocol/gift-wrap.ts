// The two layers around a rumor (NIP-59): a seal, signed by the author for one reader, and a wrap, signed by a key that
// exists for it alone. So no relay sees who writes, nor when.
import { encrypt } from 'nostr-tools/nip44';
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { generateSecretKey } from 'nostr-tools/pure';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { finalizeWithPow } from '#src/accounts/signers/proof-of-work.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { EPHEMERAL_WRAP_KIND, GIFT_WRAP_KIND, PRIVATE_MESSAGE_KIND, SEAL_KIND } from './kinds.ts';
import { withExpiration } from './rumor-tags.ts';

/** How far seals and wraps are dated back at most. */
export const DM_TIMESTAMP_JITTER_SECS = 172_800;
const DM_PLAINTEXT_MAX_BYTES = 65_535;

export async function sealRumor(rumor: Rumor, recipient: string, signer: Signer): Promise<NostrEvent> {
  if (!signer.nip44) throw new Error("This signer can't send private messages (NIP-44 unsupported).");
  return signer.signEvent({
    kind: SEAL_KIND,
    content: await signer.nip44.encrypt(recipient, encryptable(rumor)),
    tags: withExpiration([], expirationOf(rumor.tags)),
    created_at: jitteredCreatedAt(),
  });
}

interface WrapOptions {
  /** The recipient hears from the author for the first time. */
  readonly firstContact?: boolean;
}

export function giftWrapSeal(
  seal: NostrEvent,
  recipient: string,
  { firstContact = false }: WrapOptions = {},
): Promise<NostrEvent> {
  const tags = [['p', recipient], ...(firstContact ? [['k', String(PRIVATE_MESSAGE_KIND)]] : [])];
  return wrap(seal, recipient, GIFT_WRAP_KIND, withExpiration(tags, expirationOf(seal.tags)), jitteredCreatedAt());
}

/** For what matters only now: relays hand it on by its date, so that has to be true. */
export const ephemeralWrap = (seal: NostrEvent, recipient: string): Promise<NostrEvent> =>
  wrap(seal, recipient, EPHEMERAL_WRAP_KIND, [['p', recipient]], nowSeconds());

async function wrap(
  seal: NostrEvent,
  recipient: string,
  kind: number,
  tags: string[][],
  createdAt: number,
): Promise<NostrEvent> {
  const secretKey = generateSecretKey();
  const content = encrypt(encryptable(seal), getConversationKey(secretKey, recipient));
  return finalizeWithPow({ kind, content, tags, created_at: createdAt }, secretKey);
}

/** NIP-44 takes no longer text. A seal is a third longer than what is in it, so it can fail where its rumor did not. */
function encryptable(event: object): string {
  const json = JSON.stringify(event);
  if (new TextEncoder().encode(json).length > DM_PLAINTEXT_MAX_BYTES)
    throw new Error('Message is too large to encrypt.');
  return json;
}

/** Drawn anew for each layer, so that no two dates belong together. */
const jitteredCreatedAt = (): number => nowSeconds() - Math.floor(Math.random() * DM_TIMESTAMP_JITTER_SECS);
