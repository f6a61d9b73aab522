// Whoever has such a link can claim a membership from the person it names. It holds no secret, and never runs out.
import { shareWebOrigin } from '#src/core/config/web-origin.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';

const GIFT_PATH = '/gift/';

/** Nothing for what is no public key. */
export function sovraGiftPath(pubkey: string): string | undefined {
  const npub = safeNpubEncode(pubkey);
  return npub && GIFT_PATH + npub;
}

export function sovraGiftUrl(pubkey: string): string | undefined {
  const path = sovraGiftPath(pubkey);
  return path && shareWebOrigin() + path;
}

/** Who gives, from what follows the path's first word. */
export function parseSovraGiftSegment(segment: string): Pubkey | undefined {
  try {
    const id = parseNostrId(decodeURIComponent(segment).replace(/\/$/, ''));
    return id?.kind === 'profile' ? id.pubkey : undefined;
  } catch {
    return undefined; // A "%" that encodes nothing.
  }
}

/** Who gives a membership away with this link, on whatever web address the app runs. */
export function parseSovraGiftUrl(text: string): Pubkey | undefined {
  if (!text.includes(GIFT_PATH)) return undefined;
  const { pathname = '', protocol = '' } = parseUrl(text.trim()) ?? {};
  const [, segment] = /^\/gift\/([^/]+)\/?$/.exec(pathname) ?? [];
  return segment && /^https?:$/.test(protocol) ? parseSovraGiftSegment(segment) : undefined;
}
