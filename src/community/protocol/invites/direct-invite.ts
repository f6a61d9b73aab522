// An invite for one person: the bundle as a message that nobody else can read or recognise (NIP-59).
import { randomBytes } from '@noble/hashes/utils.js';
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { generateSecretKey } from 'nostr-tools/pure';
import { finalizeWithPow } from '#src/accounts/signers/proof-of-work.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildStreamRumor } from '../codec/build-stream-rumor.ts';
import { parseEventJson } from '../codec/event-json.ts';
import { encryptForStream } from '../codec/stream-cipher.ts';
import { StreamError } from '../codec/stream-error.ts';
import { DIRECT_INVITE_KIND } from '../kinds.ts';
import type { StreamRumor } from '../types.ts';
import type { InviteBundle } from './types.ts';
import { validateInviteBundle } from './validate-invite-bundle.ts';

const SEAL_KIND = 13;
const WRAP_KIND = 1059;
/** Seal and wrap are dated back by up to so much, so that their times say nothing. */
export const DIRECT_INVITE_JITTER_SECS = 172_800;

const NO_NIP44 = {
  id: 'tavrineDirectInvite.noNip44',
  defaultMessage: "This signer can't send direct invites (NIP-44 unsupported).",
};

export const buildDirectInviteRumor = (bundle: InviteBundle, senderPubkey: Pubkey): StreamRumor =>
  buildStreamRumor({ kind: DIRECT_INVITE_KIND, content: JSON.stringify(bundle), pubkey: senderPubkey });

export async function sealDirectInvite(
  rumor: StreamRumor,
  recipientPubkey: Pubkey,
  signer: Signer,
): Promise<NostrEvent> {
  if (!signer.nip44) throw new Error(translate(NO_NIP44));
  const content = await signer.nip44.encrypt(recipientPubkey, JSON.stringify(rumor));
  const seal = await signer.signEvent({ kind: SEAL_KIND, content, tags: [], created_at: someTimeAgo() });
  // The recipient would drop it without a word.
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

export interface SealWrapOptions {
  /** Of the message inside. */
  readonly kind: number;
  readonly tags?: readonly string[][];
  /** How much proof of work the recipient asks for. */
  readonly powBits?: number;
}

/** Signed with a key that nobody has afterwards. */
export async function wrapSealFor(
  seal: NostrEvent,
  recipientPubkey: Pubkey,
  { kind, powBits, tags = [] }: SealWrapOptions,
): Promise<NostrEvent> {
  const secretKey = generateSecretKey();
  const content = encryptForStream(getConversationKey(secretKey, recipientPubkey), JSON.stringify(seal));
  const allTags = [['p', recipientPubkey], ['k', String(kind)], ...tags];
  return finalizeWithPow({ kind: WRAP_KIND, content, tags: allTags, created_at: someTimeAgo() }, secretKey, powBits);
}

/** Nothing when the wrap holds no message that its sender has signed. The message can be of any kind. */
export async function unwrapDirectInvite(
  wrap: NostrEvent,
  { nip44 }: Pick<Signer, 'nip44'>,
): Promise<{ readonly rumor: Rumor; readonly sender: Pubkey } | undefined> {
  if (wrap.kind !== WRAP_KIND || !nip44) return undefined;
  try {
    const seal = parseEventJson(await nip44.decrypt(wrap.pubkey, wrap.content));
    if (seal.kind !== SEAL_KIND || !verifyEvent({ sig: '', ...seal })) return undefined;
    const rumor = parseEventJson(await nip44.decrypt(seal.pubkey, seal.content));
    return rumor.pubkey === seal.pubkey ? { rumor, sender: seal.pubkey as Pubkey } : undefined;
  } catch {
    return undefined; // Anybody can send anything to anybody.
  }
}

/** The invite in an opened message. Whether it has expired is the caller's to ask. */
export function parseDirectInviteBundle(kind: number, content: string): InviteBundle | undefined {
  const bundle = kind === DIRECT_INVITE_KIND ? parseJsonObject(content) : undefined;
  if (typeof bundle?.community_id !== 'string' || typeof bundle.name !== 'string') return undefined;
  try {
    return validateInviteBundle(bundle);
  } catch {
    return undefined;
  }
}

function someTimeAgo(): number {
  const random = new DataView(randomBytes(4).buffer).getUint32(0) / 2 ** 32;
  return nowSeconds() - Math.floor(random * DIRECT_INVITE_JITTER_SECS);
}
