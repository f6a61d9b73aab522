// Voice brokers give tokens for the rooms of a media server to whoever holds a room's key.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, hexToBytes, randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { finalizeEvent } from 'nostr-tools/pure';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { bytesToBase64 } from '../base64.ts';
import { nowSeconds } from '../clock.ts';
import { TAVRINE_AV_SERVERS } from '../config/build-config.ts';
import { HTTP_AUTH_KIND } from '../nostr/kinds.ts';
import { isRecord } from '../shapes.ts';
import { parseUrl } from '../urls/parse-url.ts';
import { isConfiguredLocalHost, isPrivateHost } from '../urls/private-host.ts';
import { getPreferredVoiceServer } from './preferred-server.ts';

const MESSAGES = messageDescriptorMap({
  tokenRequestFailed: {
    id: 'tavrineVoice.tokenRequestFailed',
    defaultMessage: 'Voice token request failed: HTTP {status}',
  },
  tokenResponseIncomplete: {
    id: 'tavrineVoice.tokenResponseIncomplete',
    defaultMessage: 'Voice token response missing token, url, or identity',
  },
  nonWssUrl: { id: 'tavrineVoice.nonWssUrl', defaultMessage: 'Broker returned a non-wss SFU url' },
  noServer: { id: 'tavrineVoice.noServer', defaultMessage: 'No voice server to request a token from' },
  noReachableServer: { id: 'tavrineVoice.noReachableServer', defaultMessage: 'No reachable voice server' },
});

const PLACE = '/.well-known/tavrine/av';
export const MAX_COMMUNITY_BROKERS = 5;
const PROBE_TIMEOUT_MS = 5_000;
const TOKEN_TIMEOUT_MS = 8_000;

/** The key of one room: whoever has it may enter. */
export interface VoiceRoomKey {
  readonly pk: string;
  readonly sk: Uint8Array;
}

export interface VoiceToken {
  readonly token: string;
  /** Of the media server. */
  readonly url: string;
  /** How the media server will call this device. */
  readonly identity: string;
  /** The broker that has given it. */
  readonly origin: string;
}

/** A voice broker's origin; nothing for any address that is not https, and for one that brings a login along. */
export function normalizeBrokerUrl(text: string): string | undefined {
  const url = parseUrl(text.trim());
  if (!url || url.username || url.password || !url.host) return undefined;
  // The network on the developer's own machine has no certificates.
  return url.protocol === 'https:' || (url.protocol === 'http:' && isConfiguredLocalHost(url.href))
    ? url.origin
    : undefined;
}

/** The chosen voice server as an origin; nothing when what was typed can't be one. */
export function preferredVoiceServerOrigin(typed = getPreferredVoiceServer()): string | undefined {
  const address = typed.replace(/^ws(s?):\/\//i, 'http$1://');
  return typed ? normalizeBrokerUrl(/^https?:\/\//i.test(address) ? address : `https://${address}`) : undefined;
}

/** For communities that name none: the person's own choice alone, or those of this deployment. */
export function defaultVoiceBrokers(): readonly string[] {
  const preferred = preferredVoiceServerOrigin();
  return preferred ? [preferred] : TAVRINE_AV_SERVERS;
}

/** Whether a community can have calls at all. */
export const hasVoiceBrokers = (metadata: object | undefined): boolean =>
  avBrokersOf(metadata).length > 0 || defaultVoiceBrokers().length > 0;

/** Those that a community names for itself. */
export function avBrokersOf(metadata: object | undefined): string[] {
  const { av_brokers: named } = (metadata ?? {}) as { readonly av_brokers?: unknown };
  const urls = Array.isArray(named) ? named.filter((url) => typeof url === 'string') : [];
  return distinctOrigins(urls).slice(0, MAX_COMMUNITY_BROKERS);
}

const distinctOrigins = (urls: readonly string[]): string[] => [
  ...new Set(urls.flatMap((url) => normalizeBrokerUrl(url) ?? [])),
];

const rendezvousScore = (roomPk: string, origin: string): string =>
  bytesToHex(sha256(concatBytes(hexToBytes(roomPk), utf8ToBytes(origin))));

/** All members rank them alike, so that they meet at the same one, and rooms spread over all of them. */
function rankVoiceBrokers(roomPk: string, urls: readonly string[]): string[] {
  const scored = distinctOrigins(urls).map((origin) => ({ origin, score: rendezvousScore(roomPk, origin) }));
  return scored.toSorted((a, b) => (a.score < b.score ? -1 : 1)).map(({ origin }) => origin);
}

/** Where to ask for the room, in this order. A community that names brokers uses no others. */
export function voiceBrokerCandidates(
  roomPk: string,
  defaults: readonly string[],
  communityBrokers: readonly string[] = [],
): string[] {
  const ranked = rankVoiceBrokers(roomPk, communityBrokers);
  return ranked.length > 0 ? ranked : distinctOrigins(defaults);
}

/** Communities and callers may name any address; only the person's own choice may lie in a private network. */
const mayAsk = (origin: string): boolean => !isPrivateHost(origin) || origin === preferredVoiceServerOrigin();

/** Whether it is there, and gives out tokens. */
export async function probeVoiceBroker(origin: string, signal?: AbortSignal): Promise<boolean> {
  if (!mayAsk(origin)) return false;
  try {
    const response = await fetch(origin + PLACE, { signal: within(PROBE_TIMEOUT_MS, signal) });
    return response.status === 204;
  } catch {
    return false;
  }
}

export const within = (ms: number, signal?: AbortSignal): AbortSignal =>
  signal ? AbortSignal.any([signal, AbortSignal.timeout(ms)]) : AbortSignal.timeout(ms);

export const firstReachableVoiceBroker = (
  roomPk: string,
  communityBrokers: readonly string[] = [],
  signal?: AbortSignal,
): Promise<string | undefined> =>
  firstReachable(voiceBrokerCandidates(roomPk, defaultVoiceBrokers(), communityBrokers), signal);

/** One after another: the first in the order counts, not the fastest. */
export async function firstReachable(candidates: readonly string[], signal?: AbortSignal): Promise<string | undefined> {
  for (const origin of candidates) {
    if (signal?.aborted) return undefined;
    if (await probeVoiceBroker(origin, signal)) return origin;
  }
  return undefined;
}

/** Proves that this device holds the room's key, for one request (NIP-98). */
function brokerAuthHeader({ sk }: VoiceRoomKey, url: string): string {
  const tags = [
    ['u', url],
    ['method', 'GET'],
    ['nonce', bytesToHex(randomBytes(32))],
  ];
  const event = finalizeEvent({ kind: HTTP_AUTH_KIND, content: '', tags, created_at: nowSeconds() }, sk);
  return bytesToBase64(utf8ToBytes(JSON.stringify(event)));
}

export async function requestVoiceToken(origin: string, roomKey: VoiceRoomKey): Promise<VoiceToken> {
  if (!mayAsk(origin)) throw new Error(translate(MESSAGES.noReachableServer));
  const address = `${origin}${PLACE}/${roomKey.pk}`;
  const response = await fetch(address, {
    headers: { Authorization: `Tavrine ${brokerAuthHeader(roomKey, address)}` },
    signal: AbortSignal.timeout(TOKEN_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(translate(MESSAGES.tokenRequestFailed, { status: String(response.status) }));
  const body: unknown = await response.json();
  const textOf = (name: string): string => {
    const value = isRecord(body) ? body[name] : undefined;
    return typeof value === 'string' ? value : '';
  };
  const [token, url, identity] = ['token', 'url', 'identity'].map(textOf) as [string, string, string];
  if (!token || !url || !identity) throw new Error(translate(MESSAGES.tokenResponseIncomplete));
  if (!/^wss:\/\//i.test(url) && !isConfiguredLocalHost(url)) throw new Error(translate(MESSAGES.nonWssUrl));
  return { token, url, identity, origin };
}

/** Asks one after another. When all fail, the last one says why. */
export async function requestVoiceTokenFromAny(
  origins: readonly (string | undefined)[],
  roomKey: VoiceRoomKey,
): Promise<VoiceToken> {
  const distinct = new Set(origins.flatMap((origin) => origin || []));
  let failure: unknown = new Error(translate(MESSAGES.noServer));
  for (const origin of distinct) {
    try {
      return await requestVoiceToken(origin, roomKey);
    } catch (error) {
      failure = error;
    }
  }
  throw failure instanceof Error ? failure : new Error(translate(MESSAGES.noReachableServer));
}
