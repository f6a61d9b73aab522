// Recognises invite links. They are fully parsed in `invite-link.ts`.
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';

export const INVITE_PATH = '/invite/';

/** Also true if the secret part is missing or damaged, because the link was still meant as an invite. */
export const isInviteLink = (text: string): boolean =>
  linkSignerOfNaddr(splitInviteLink(text)?.naddr ?? '') !== undefined;

/** The public key of the invite bundle that an naddr refers to; `undefined` if it refers to something else. */
export function linkSignerOfNaddr(naddr: string): string | undefined {
  const id = parseNostrId(naddr);
  const isBundle = id?.kind === 'addr' && id.addr.kind === INVITE_BUNDLE_KIND && id.addr.identifier === '';
  return isBundle ? id.addr.pubkey : undefined;
}

export const withoutEndSlash = (text: string): string => text.replace(/\/$/, '');

export function splitInviteLink(text: string): { readonly naddr: string; readonly fragment: string } | undefined {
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
