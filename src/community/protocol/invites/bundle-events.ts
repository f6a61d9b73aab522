// Each invite link has its own address on the relays. There, a key that is only used for this link publishes the bundle
// that the link leads to. The token in the link decrypts it; relays never see the token.
import { hexToBytes } from '@noble/hashes/utils.js';
import { finalizeWithPow } from '#src/accounts/signers/proof-of-work.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { decryptNip44 } from '#src/core/nostr/nip44.ts';
import { encryptForStream } from '../codec/stream-cipher.ts';
import { deriveInviteKey } from '../keys/stream-keys.ts';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import type { Hex64 } from '../types.ts';
import { expirySeconds } from './creator-invite-list.ts';
import { InviteError, revokedInviteError } from './invite-error.ts';
import type { InviteBundle, InviteLinkEntry } from './types.ts';
import { isInviteBundleExpired, validateInviteBundle } from './validate-invite-bundle.ts';

const MARKER = { bundle: '6', revoked: '9' } as const;

export function buildInviteBundleEvent(
  bundle: InviteBundle,
  token: Uint8Array,
  linkSignerSecret: Uint8Array,
  createdAtSecs: number,
): Promise<NostrEvent> {
  const content = encryptForStream(deriveInviteKey(token), JSON.stringify(bundle));
  return signAtLinkAddress(MARKER.bundle, content, linkSignerSecret, createdAtSecs);
}

/** The bundles for several links of one community. Links with damaged secrets are left out. */
export async function buildInviteBundleEvents(
  baseBundle: InviteBundle,
  entries: readonly InviteLinkEntry[],
  createdAtSecs: number,
): Promise<NostrEvent[]> {
  const events = entries.map(async ({ expires_at, label, signer_sk, token }) => {
    const expirySecs = expirySeconds(expires_at);
    const bundle = {
      ...baseBundle,
      ...(expirySecs !== undefined && { expires_at: expirySecs * 1000 }),
      ...(label && { label }),
    };
    return buildInviteBundleEvent(bundle, hexToBytes(token), hexToBytes(signer_sk), createdAtSecs);
  });
  return (await Promise.allSettled(events)).flatMap((event) => (event.status === 'fulfilled' ? event.value : []));
}

/**
 * Replaces the bundle, so that opening the link shows that it was revoked. Must be dated later than the bundle: if both
 * have the same timestamp, a relay may keep either.
 */
export const buildInviteRevocationEvent = (linkSignerSecret: Uint8Array, createdAtSecs: number): Promise<NostrEvent> =>
  signAtLinkAddress(MARKER.revoked, '', linkSignerSecret, createdAtSecs);

function signAtLinkAddress(
  marker: string,
  content: string,
  linkSignerSecret: Uint8Array,
  created_at: number,
): Promise<NostrEvent> {
  const tags = [
    ['d', ''],
    ['vsk', marker],
  ];
  return finalizeWithPow({ kind: INVITE_BUNDLE_KIND, content, tags, created_at }, linkSignerSecret);
}

const markerOf = ({ tags }: NostrEvent): string | undefined => tags.find(([name]) => name === 'vsk')?.[1];

export const isRevocationMarker = (event: NostrEvent): boolean => markerOf(event) === MARKER.revoked;

/**
 * Decrypts the bundle of an invite link. Throws an `InviteError` if the link is no longer valid or the event doesn't
 * belong to it.
 */
export function openInviteBundle(event: NostrEvent, linkSigner: Hex64, token: Uint8Array, nowMs: number): InviteBundle {
  if (event.kind !== INVITE_BUNDLE_KIND || event.pubkey !== linkSigner || !verifyEvent(event)) {
    throw new InviteError('bad-bundle', 'not a valid invite bundle event');
  }
  if (isRevocationMarker(event)) throw revokedInviteError();
  const marker = markerOf(event);
  if (marker !== MARKER.bundle) throw new InviteError('bad-bundle', `unknown bundle marker: ${marker ?? ''}`);
  const bundle = validateInviteBundle(decryptBundle(event.content, token));
  if (isInviteBundleExpired(bundle, nowMs)) throw new InviteError('expired', 'this invite link has expired');
  return bundle;
}

function decryptBundle(content: string, token: Uint8Array): unknown {
  let text: string;
  try {
    text = decryptNip44(deriveInviteKey(token), content);
  } catch (error) {
    throw new InviteError('bad-bundle', `bundle decrypt: ${reasonOf(error)}`);
  }
  try {
    return JSON.parse(text);
  } catch {
    // The built-in error would quote the text, which contains keys.
    throw new InviteError('bad-bundle', 'bundle decrypt: not JSON');
  }
}
