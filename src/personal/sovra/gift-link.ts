// With such a link, anyone can claim a membership from the person in it. It contains no secret and never expires.
import { shareWebOrigin } from '#src/core/config/web-origin.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';

const GIFT_PATH = '/gift/';

/** Undefined if the public key is invalid. */
export function sovraGiftPath(pubkey: string): string | undefined {
  const npub = safeNpubEncode(pubkey);
  return npub && GIFT_PATH + npub;
}

export function sovraGiftUrl(pubkey: string): string | undefined {
  const path = sovraGiftPath(pubkey);
  return path && shareWebOrigin() + path;
}

/** The giver's public key, from the second part of the path. */
export function parseSovraGiftSegment(segment: string): Pubkey | undefined {
  try {
    const id = parseNostrId(decodeURIComponent(segment).replace(/\/$/, ''));
    return id?.kind === 'profile' ? id.pubkey : undefined;
  } catch {
    return undefined; // An invalid "%" sequence.
  }
}

/** The giver's public key, from a gift link to any deployment of the app. */
export function parseSovraGiftUrl(text: string): Pubkey | undefined {
  if (!text.includes(GIFT_PATH)) return undefined;
  const { pathname = '', protocol = '' } = parseUrl(text.trim()) ?? {};
  const [, segment] = /^\/gift\/([^/]+)\/?$/.exec(pathname) ?? [];
  return segment && /^https?:$/.test(protocol) ? parseSovraGiftSegment(segment) : undefined;
}
