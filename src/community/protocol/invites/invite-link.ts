import { decode, naddrEncode } from 'nostr-tools/nip19';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { INVITE_BUNDLE_KIND } from '../kinds.ts';
import type { Hex64 } from '../types.ts';
import { decodeInviteFragment, encodeInviteFragment } from './invite-fragment.ts';
import type { ParsedInviteLink } from './types.ts';

const INVITE_PATH = '/invite/';
/** With an empty identifier and no relays. Decoding what is shorter would only cost an error, and errors are slow. */
const SHORTEST_NADDR = 80;

export const inviteNaddr = (linkSigner: Hex64): string =>
  naddrEncode({ kind: INVITE_BUNDLE_KIND, pubkey: linkSigner, identifier: '' });

export const buildInviteLink = (
  origin: string,
  linkSigner: Hex64,
  token: Uint8Array,
  relays: readonly string[],
): string =>
  `${withoutEndSlash(origin)}${INVITE_PATH}${inviteNaddr(linkSigner)}#${encodeInviteFragment(token, relays)}`;

/** An invite link of any host, or its last part alone. */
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
    return undefined; // Damaged, or of another version.
  }
}

/** True also when the secret part is missing or damaged: it was meant as an invite. */
export const isInviteLink = (text: string): boolean =>
  linkSignerOfNaddr(splitInviteLink(text)?.naddr ?? '') !== undefined;

/** Whose bundle an naddr names; nothing when it names something else. */
export function linkSignerOfNaddr(naddr: string): Hex64 | undefined {
  if (naddr.length < SHORTEST_NADDR || !/^naddr1/i.test(naddr)) return undefined;
  try {
    const { data, type } = decode(naddr);
    const isBundle = type === 'naddr' && data.kind === INVITE_BUNDLE_KIND && data.identifier === '';
    return isBundle && isHex64(data.pubkey) ? data.pubkey : undefined;
  } catch {
    return undefined;
  }
}

/** Puts a link that was made under an address of the app itself under one that everybody can open. */
export function rebaseInviteUrl(origin: string, url: string): string {
  const start = /^\s*https?:\/\//i.test(url) ? -1 : url.indexOf(INVITE_PATH);
  return start === -1 ? url : withoutEndSlash(origin) + url.slice(start);
}

const withoutEndSlash = (text: string): string => text.replace(/\/$/, '');

function splitInviteLink(text: string): { readonly naddr: string; readonly fragment: string } | undefined {
  const trimmed = text.trim();
  if (/^naddr1[a-z0-9]/i.test(trimmed)) {
    const [naddr = ''] = trimmed.split('#', 1);
    return { naddr, fragment: trimmed.slice(naddr.length + 1) };
  }
  const url = trimmed.includes(INVITE_PATH) ? parseUrl(trimmed) : undefined;
  if (!url?.pathname.startsWith(INVITE_PATH)) return undefined;
  try {
    const naddr = withoutEndSlash(decodeURIComponent(url.pathname.slice(INVITE_PATH.length)));
    return { naddr, fragment: url.hash.slice(1) };
  } catch {
    return undefined;
  }
}
