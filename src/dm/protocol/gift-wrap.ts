// The layers around a private message. They expire together with it.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { canSeal, giftWrapFor, sealFor } from '#src/accounts/signers/gift-wrap.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { EPHEMERAL_WRAP_KIND, PRIVATE_MESSAGE_KIND } from './kinds.ts';
import { withExpiration } from './rumor-tags.ts';

export async function sealRumor(rumor: Rumor, recipient: string, signer: Signer): Promise<NostrEvent> {
  if (!canSeal(signer)) throw new Error("This signer can't send private messages (NIP-44 unsupported).");
  return sealFor(recipient, rumor, signer, withExpiration([], expirationOf(rumor.tags)));
}

interface WrapOptions {
  /** Whether this is the author's first message to the recipient. */
  readonly firstContact?: boolean;
}

export function giftWrapSeal(
  seal: NostrEvent,
  recipient: string,
  { firstContact = false }: WrapOptions = {},
): Promise<NostrEvent> {
  const tags = firstContact ? [['k', String(PRIVATE_MESSAGE_KIND)]] : [];
  return giftWrapFor(recipient, seal, { tags: withExpiration(tags, expirationOf(seal.tags)) });
}

/** For short-lived signals. Relays forward them by date, so it must be the real one. */
export const ephemeralWrap = (seal: NostrEvent, recipient: string): Promise<NostrEvent> =>
  giftWrapFor(recipient, seal, { kind: EPHEMERAL_WRAP_KIND, createdAt: nowSeconds() });
