import type { RelayUrl } from '../contracts/ids.ts';
import { parseUrl } from '../urls/parse-url.ts';

const SCHEME = /^([a-z][a-z0-9+.-]*):\/\//i;
const LOCAL_START = /^(localhost|127\.|10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.)/;
const HOST = /^([a-z0-9._-]+|\[[0-9a-f:.]+\])$/i;

/** The only way to create a `RelayUrl`. Bare hosts get `wss`, hosts on this machine or in a home network `ws`. */
export function normalizeRelayUrl(text: string): RelayUrl | undefined {
  const trimmed = text.trim();
  if (!trimmed) return undefined;
  const scheme = SCHEME.exec(trimmed)?.[1]?.toLowerCase();
  if (scheme && scheme !== 'ws' && scheme !== 'wss') return undefined;
  const address = scheme ? trimmed : `${LOCAL_START.test(trimmed) ? 'ws' : 'wss'}://${trimmed}`;
  const url = parseUrl(address);
  if (!url || (url.protocol !== 'ws:' && url.protocol !== 'wss:') || !HOST.test(url.hostname)) return undefined;
  return url.href.replace(/\/$/, '') as RelayUrl;
}

/** The distinct relays in first-seen order. Invalid addresses are dropped. */
export function normalizeRelayList(list: Iterable<string>): RelayUrl[] {
  return [...new Set([...list].flatMap((entry) => normalizeRelayUrl(entry) ?? []))];
}

/** Parses comma-separated relays in order. Duplicates stay. */
export function parseRelayCsv(text: string): RelayUrl[] {
  return text.split(',').flatMap((entry) => normalizeRelayUrl(entry) ?? []);
}

/** The relay's HTTP URL, where it serves its NIP-11 document and other endpoints. */
export function relayToHttpUrl(relay: string): string {
  return relay
    .replace(/^wss:\/\//i, 'https://')
    .replace(/^ws:\/\//i, 'http://')
    .replace(/\/$/, '');
}

/** Encodes a relay as one segment of an in-app path. */
export function encodeRelayForRoute(relay: string): string {
  return encodeURIComponent(relay.replace(/^wss:\/\//i, '').replace(/^ws:\/\//i, 'ws:'));
}

/** Throws a URIError for malformed percent-encoding. */
export function decodeRelayFromRoute(segment: string): RelayUrl | undefined {
  const text = decodeURIComponent(segment);
  return normalizeRelayUrl(text.startsWith('ws:') ? `ws://${text.slice(3)}` : text);
}
