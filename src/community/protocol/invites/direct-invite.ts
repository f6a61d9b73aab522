// An invite for one person: the bundle is gift-wrapped, so that no one else can read or recognise it (NIP-59).
import { doesSignerAnswer } from '#src/accounts/signers/does-signer-answer.ts';
import { canSeal, type GiftWrapOptions, giftWrapFor, sealFor } from '#src/accounts/signers/gift-wrap.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Cipher, Signer } from '#src/core/contracts/signer.ts';
import { GIFT_WRAP_KIND, SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildStreamRumor } from '../codec/build-stream-rumor.ts';
import { parseEventJson } from '../codec/event-json.ts';
import { StreamError } from '../codec/stream-error.ts';
import { DIRECT_INVITE_KIND } from '../kinds.ts';
import type { StreamRumor } from '../types.ts';
import type { InviteBundle } from './types.ts';
import { validateInviteBundle } from './validate-invite-bundle.ts';

const MESSAGES = messageDescriptorMap({
  noNip44: {
    id: 'tavrineDirectInvite.noNip44',
    defaultMessage: "Your way of signing in can't send invites, since it can't encrypt.",
  },
  signerAway: {
    id: 'tavrineDirectInvite.signerAway',
    defaultMessage: 'Your signer doesn’t decrypt at the moment. Check that it is running and allows it.',
  },
});

export const buildDirectInviteRumor = (
  bundle: InviteBundle,
  senderPubkey: Pubkey,
  createdAtSecs: number,
): StreamRumor =>
  buildStreamRumor({ kind: DIRECT_INVITE_KIND, content: JSON.stringify(bundle), pubkey: senderPubkey, createdAtSecs });

export async function sealDirectInvite(
  rumor: StreamRumor,
  recipientPubkey: Pubkey,
  signer: Signer,
): Promise<NostrEvent> {
  if (!canSeal(signer)) throw new Error(translate(MESSAGES.noNip44));
  const seal = await sealFor(recipientPubkey, rumor, signer);
  // The recipient would silently discard it.
  if (seal.pubkey !== rumor.pubkey) {
    throw new StreamError('author-mismatch', "rumor author does not match the seal's signer");
  }
  return seal;
}

export const wrapDirectInvite = (
  seal: NostrEvent,
  recipientPubkey: Pubkey,
  { expiresAtMs }: { readonly expiresAtMs?: number | undefined } = {},
): Promise<NostrEvent> =>
  wrapSealFor(seal, recipientPubkey, {
    kind: DIRECT_INVITE_KIND,
    tags: expiresAtMs ? [['expiration', String(Math.floor(expiresAtMs / 1000))]] : [],
  });

interface SealWrapOptions extends Pick<GiftWrapOptions, 'powBits' | 'tags'> {
  /** Kind of the rumor inside. */
  readonly kind: number;
}

export const wrapSealFor = (
  seal: NostrEvent,
  recipientPubkey: Pubkey,
  { kind, powBits, tags = [] }: SealWrapOptions,
): Promise<NostrEvent> => giftWrapFor(recipientPubkey, seal, { tags: [['k', String(kind)], ...tags], powBits });

interface SealedMessage {
  readonly rumor: Rumor;
  readonly sender: Pubkey;
}

/**
 * Resolves to `undefined` if the wrap contains no message signed by its sender. The message can be of any kind. Rejects
 * if the signer isn't working at the moment, so that the wrap can be opened later.
 */
export async function unwrapDirectInvite(
  wrap: NostrEvent,
  self: Pubkey,
  signer: Pick<Signer, 'nip44'>,
): Promise<SealedMessage | undefined> {
  const { nip44 } = signer;
  if (wrap.kind !== GIFT_WRAP_KIND || !nip44) return undefined;
  try {
    return await openLayers(wrap, nip44);
  } catch (cause) {
    if (!(await doesSignerAnswer(signer, self))) throw new Error(translate(MESSAGES.signerAway), { cause });
  }
  // If the signer works but fails twice on the same wrap, the wrap is invalid: anyone can send arbitrary data.
  return openLayers(wrap, nip44).catch(() => undefined);
}

async function openLayers(wrap: NostrEvent, nip44: Cipher): Promise<SealedMessage | undefined> {
  const seal = parseEventJson(await nip44.decrypt(wrap.pubkey, wrap.content));
  if (seal.kind !== SEAL_KIND || !verifyEvent({ sig: '', ...seal })) return undefined;
  const rumor = parseEventJson(await nip44.decrypt(seal.pubkey, seal.content));
  return rumor.pubkey === seal.pubkey ? { rumor, sender: seal.pubkey as Pubkey } : undefined;
}

/** The invite in an opened message. The caller has to check whether it has expired. */
export function parseDirectInviteBundle(kind: number, content: string): InviteBundle | undefined {
  const bundle = kind === DIRECT_INVITE_KIND ? parseJsonObject(content) : undefined;
  if (typeof bundle?.community_id !== 'string' || typeof bundle.name !== 'string') return undefined;
  try {
    return validateInviteBundle(bundle);
  } catch {
    return undefined;
  }
}
