// Checks for every URL from outside: events, profiles, tags and pasted text.
import { parseUrl } from './parse-url.ts';
import { isPrivateHost } from './private-host.ts';

/** A normalised http(s) URL; undefined for any other scheme. */
export function sanitizeUrl(text: string | null | undefined): string | undefined {
  const url = text ? parseUrl(text) : undefined;
  return url?.protocol === 'https:' || url?.protocol === 'http:' ? url.href : undefined;
}

/** The URL that an image or a player may load: inline data, or an http(s) URL outside private networks. */
export function sanitizeMediaUrl(text: string | null | undefined): string | undefined {
  if (text && /^(blob|data):/i.test(text)) return text;
  const url = sanitizeUrl(text);
  return url && !isPrivateHost(url) ? url : undefined;
}

/** An http(s) URL on another host than this app's. */
export function sanitizeExternalUrl(text: string | null | undefined): string | undefined {
  const url = sanitizeUrl(text);
  const ownHost = typeof location === 'undefined' ? undefined : location.host;
  return url && parseUrl(url)?.host !== ownHost ? url : undefined;
}

/** The host as shown on cards. Text that isn't a URL is returned unchanged. */
export function displayHost(address: string): string {
  return parseUrl(address)?.hostname.replace(/^www\./, '') ?? address;
}
