import type { RelayUrl } from '../contracts/ids.ts';
import { parseUrl } from '../urls/parse-url.ts';

const SCHEME = /^([a-z][a-z0-9+.-]*):\/\//i;
const LOCAL_START = /^(localhost|127\.|10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.)/;
const HOST = /^([a-z0-9._-]+|\[[0-9a-f:.]+\])$/i;

/** The one way to a `RelayUrl`. Bare hosts get wss, those of this machine or of a home network ws. */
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

/** The distinct relays of a list in first-seen order; what is no relay address is dropped. */
export function normalizeRelayList(list: Iterable<string>): RelayUrl[] {
  return [...new Set([...list].flatMap((entry) => normalizeRelayUrl(entry) ?? []))];
}

/** Comma list to relays, in order; repeats stay. */
export function parseRelayCsv(text: string): RelayUrl[] {
  return text.split(',').flatMap((entry) => normalizeRelayUrl(entry) ?? []);
}

/** Where a relay answers over HTTP: its NIP-11 document and its other endpoints. */
export function relayToHttpUrl(relay: string): string {
  return relay
    .replace(/^wss:\/\//i, 'https://')
    .replace(/^ws:\/\//i, 'http://')
    .replace(/\/$/, '');
}

/** A relay as one segment of an in-app path. */
export function encodeRelayForRoute(relay: string): string {
  return encodeURIComponent(relay.replace(/^wss:\/\//i, '').replace(/^ws:\/\//i, 'ws:'));
}

/** Throws a URIError for malformed percent-encoding. */
export function decodeRelayFromRoute(segment: string): RelayUrl | undefined {
  const text = decodeURIComponent(segment);
  return normalizeRelayUrl(text.startsWith('ws:') ? `ws://${text.slice(3)}` : text);
}
