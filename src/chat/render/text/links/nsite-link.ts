import { parseUrl } from '#src/core/urls/parse-url.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';

const MAX_LENGTH = 8192;
const SITE_KIND = 15128;
const NAMED_SITE_KIND = 35128;
/** Hosts encode 32 bytes as 50 base-36 digits. As the length is fixed, comparing the texts compares the numbers. */
const KEY_LENGTH = 50;
const KEY_LIMIT = (2n ** 256n).toString(36);

/** A website published as events. Its host contains the publisher's key, optionally with the name of a site. */
export function isNsiteLink(text: string): boolean {
  const url = text.length <= MAX_LENGTH ? parseUrl(text) : undefined;
  if (url?.protocol !== 'nsite:' || url.username || url.password || url.port) return false;
  const host = url.hostname.toLowerCase();
  if (!/^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/.test(host)) return false;
  if (/^(?:npub|naddr)1/.test(host)) return isSiteId(host);
  if (/^v[0-9a-z]{50}$/.test(host)) return isKey(host.slice(1));
  const name = host.slice(KEY_LENGTH);
  return name.length >= 1 && name.length <= 63 && isKey(host.slice(0, KEY_LENGTH));
}

function isSiteId(host: string): boolean {
  const id = parseNostrId(host);
  if (id?.kind !== 'addr') return id?.kind === 'profile';
  return id.addr.kind === SITE_KIND || (id.addr.kind === NAMED_SITE_KIND && id.addr.identifier !== '');
}

const isKey = (digits: string): boolean => /^[0-9a-z]{50}$/.test(digits) && digits < KEY_LIMIT;
