// Voice brokers issue tokens for a media server's rooms to everyone who has the room's key.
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

/** The key of one room. Everyone who has it may enter. */
export interface VoiceRoomKey {
  readonly pk: string;
  readonly sk: Uint8Array;
}

export interface VoiceToken {
  readonly token: string;
  /** The media server's URL. */
  readonly url: string;
  /** The name of this device on the media server. */
  readonly identity: string;
  /** The broker that issued the token. */
  readonly origin: string;
}

/** The origin of a voice broker's URL; undefined unless the URL is https and has no credentials. */
export function normalizeBrokerUrl(text: string): string | undefined {
  const url = parseUrl(text.trim());
  if (!url || url.username || url.password || !url.host) return undefined;
  // The local development network has no certificates.
  return url.protocol === 'https:' || (url.protocol === 'http:' && isConfiguredLocalHost(url.href))
    ? url.origin
    : undefined;
}

/** The origin of the voice server chosen by the user; undefined when the text isn't a valid address. */
export function preferredVoiceServerOrigin(typed = getPreferredVoiceServer()): string | undefined {
  const address = typed.replace(/^ws(s?):\/\//i, 'http$1://');
  return typed ? normalizeBrokerUrl(/^https?:\/\//i.test(address) ? address : `https://${address}`) : undefined;
}

/** The brokers for communities that name none: the one chosen by the user, or else those of this deployment. */
export function defaultVoiceBrokers(): readonly string[] {
  const preferred = preferredVoiceServerOrigin();
  return preferred ? [preferred] : TAVRINE_AV_SERVERS;
}

/** Whether a community can have calls at all. */
export const hasVoiceBrokers = (metadata: object | undefined): boolean =>
  avBrokersOf(metadata).length > 0 || defaultVoiceBrokers().length > 0;

/** The brokers named in a community's metadata. */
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

/**
 * Rendezvous hashing: all members get the same order and so meet at the same broker, while rooms spread over all of
 * them.
 */
function rankVoiceBrokers(roomPk: string, urls: readonly string[]): string[] {
  const scored = distinctOrigins(urls).map((origin) => ({ origin, score: rendezvousScore(roomPk, origin) }));
  return scored.toSorted((a, b) => (a.score < b.score ? -1 : 1)).map(({ origin }) => origin);
}

/** The brokers to try for a room, in order. If a community names brokers, no others are used. */
export function voiceBrokerCandidates(
  roomPk: string,
  defaults: readonly string[],
  communityBrokers: readonly string[] = [],
): string[] {
  const ranked = rankVoiceBrokers(roomPk, communityBrokers);
  return ranked.length > 0 ? ranked : distinctOrigins(defaults);
}

/** Communities and callers can name any address, but only one chosen by the user may be in a private network. */
const mayAsk = (origin: string): boolean => !isPrivateHost(origin) || origin === preferredVoiceServerOrigin();

/** Whether the broker is reachable and issues tokens. */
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

/** Tried one after another, because the first in the order counts, not the fastest. */
export async function firstReachable(candidates: readonly string[], signal?: AbortSignal): Promise<string | undefined> {
  for (const origin of candidates) {
    if (signal?.aborted) return undefined;
    if (await probeVoiceBroker(origin, signal)) return origin;
  }
  return undefined;
}

/** Proves for one request that this device has the room's key (NIP-98). */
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

/** Tries one broker after another. If all fail, rejects with the last error. */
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
