// The checks of every address that comes from outside: events, profiles, tags, pasted text.
import { parseUrl } from './parse-url.ts';
import { isPrivateHost } from './private-host.ts';

/** A web link in its normal form; nothing for any other scheme. */
export function sanitizeUrl(text: string | null | undefined): string | undefined {
  const url = text ? parseUrl(text) : undefined;
  return url?.protocol === 'https:' || url?.protocol === 'http:' ? url.href : undefined;
}

/** What an image or a player may load: the page's own data, or a web address outside private networks. */
export function sanitizeMediaUrl(text: string | null | undefined): string | undefined {
  if (text && /^(blob|data):/i.test(text)) return text;
  const url = sanitizeUrl(text);
  return url && !isPrivateHost(url) ? url : undefined;
}

/** A web link that leads away from this app's own host. */
export function sanitizeExternalUrl(text: string | null | undefined): string | undefined {
  const url = sanitizeUrl(text);
  const ownHost = typeof location === 'undefined' ? undefined : location.host;
  return url && parseUrl(url)?.host !== ownHost ? url : undefined;
}

/** The host as cards show it; text that is no address stays as it is. */
export function displayHost(address: string): string {
  return parseUrl(address)?.hostname.replace(/^www\./, '') ?? address;
}
