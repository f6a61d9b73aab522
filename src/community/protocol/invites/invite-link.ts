import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { safeNaddrEncode } from '#src/core/nostr/nip19.ts';
import type { Hex64 } from '../types.ts';
import { INVITE_PATH, linkSignerOfNaddr, splitInviteLink, withoutEndSlash } from '#src/shell/routes/invite-address.ts';
import { decodeInviteFragment, encodeInviteFragment } from './invite-fragment.ts';
import type { ParsedInviteLink } from './types.ts';

const inviteNaddr = (linkSigner: Hex64): string =>
  safeNaddrEncode({ kind: INVITE_BUNDLE_KIND, pubkey: linkSigner, identifier: '' })!; // Only fails for an invalid key.

export const buildInviteLink = (
  origin: string,
  linkSigner: Hex64,
  token: Uint8Array,
  relays: readonly string[],
): string =>
  `${withoutEndSlash(origin)}${INVITE_PATH}${inviteNaddr(linkSigner)}#${encodeInviteFragment(token, relays)}`;

/** Accepts an invite link with any host, or only its last part. */
export function parseInviteLink(text: string): ParsedInviteLink | undefined {
  const { fragment, naddr } = splitInviteLink(text) ?? {};
  return naddr && fragment ? parseInviteParts(naddr, fragment) : undefined;
}

export function parseInviteParts(naddr: string, fragment: string): ParsedInviteLink | undefined {
  const linkSigner = linkSignerOfNaddr(naddr);
  if (!linkSigner) return undefined;
  try {
    const { relays, token } = decodeInviteFragment(fragment);
    return { linkSigner, token, bootstrapRelays: relays, naddr };
  } catch {
    return undefined; // Damaged, or from another version.
  }
}

/** Replaces an app-internal origin by a public one, so that everyone can open the link. */
export function rebaseInviteUrl(origin: string, url: string): string {
  const start = /^\s*https?:\/\//i.test(url) ? -1 : url.indexOf(INVITE_PATH);
  return start === -1 ? url : withoutEndSlash(origin) + url.slice(start);
}
