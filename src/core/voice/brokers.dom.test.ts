import { generateSecretKey, getPublicKey, verifyEvent } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { TAVRINE_AV_SERVERS } from '../config/build-config.ts';
import { setPreferredVoiceServer } from './preferred-server.ts';
import {
  avBrokersOf,
  defaultVoiceBrokers,
  firstReachableVoiceBroker,
  normalizeBrokerUrl,
  preferredVoiceServerOrigin,
  requestVoiceTokenFromAny,
  voiceBrokerCandidates,
} from './brokers.ts';

const sk = generateSecretKey();
const room = { sk, pk: getPublicKey(sk) };
const [A, B, C] = ['https://a.example', 'https://b.example', 'https://c.example'] as const;
const TOKEN = { token: 'x', url: 'wss://media.example', identity: 'me' };

let asked: string[];
/** The brokers' answers by origin. Any other broker is unreachable. */
const answerWith = (answers: Readonly<Record<string, (request: RequestInit) => Response>>) =>
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
    const { origin } = new URL(url);
    asked.push(origin);
    if (!answers[origin]) throw new TypeError('Failed to fetch');
    return answers[origin](request);
  });

beforeEach(() => {
  localStorage.clear();
  asked = [];
});
afterEach(() => vi.unstubAllGlobals());

test.each([
  ['HTTPS://Voice.Example:443/path?x', 'https://voice.example'],
  ['https://voice.example:8443', 'https://voice.example:8443'],
  ['http://voice.example', undefined],
  ['https://me:pw@voice.example', undefined],
  ['voice.example', undefined],
])('normalizeBrokerUrl(%j) is %j', (url, origin) => expect(normalizeBrokerUrl(url)).toBe(origin));

test.each([
  ['voice.example/', 'https://voice.example'],
  ['WSS://Voice.example:8443/path?x', 'https://voice.example:8443'],
  ['ws://voice.example', undefined],
  ['not a host', undefined],
])('a preferred voice server entered as %j is used as %j', (typed, origin) => {
  setPreferredVoiceServer(typed);
  expect(preferredVoiceServerOrigin()).toBe(origin);
  expect(defaultVoiceBrokers()).toEqual(origin ? [origin] : TAVRINE_AV_SERVERS);
});

test('avBrokersOf returns at most five valid brokers, without duplicates', () => {
  const named = ['https://A.example/x', 7, A, 'http://no.example', B, C, 'https://d.example', 'https://e.example'];
  expect(avBrokersOf({ av_brokers: [...named, 'https://f.example'] })).toEqual([
    A,
    B,
    C,
    'https://d.example',
    'https://e.example',
  ]);
  expect(avBrokersOf({ av_brokers: A })).toEqual([]);
});

test('all members use the same broker for a room, and rooms are spread over all brokers', () => {
  const firstFor = (digit: number, brokers: readonly string[]) =>
    voiceBrokerCandidates(digit.toString(16).repeat(64), [], brokers)[0];
  const digits = Array.from({ length: 16 }, (_, digit) => digit);
  const found = digits.map((digit) => firstFor(digit, [A, B, C]));
  expect(digits.map((digit) => firstFor(digit, [C, A, B]))).toEqual(found);
  expect(new Set(found).size).toBe(3);
  expect(voiceBrokerCandidates(room.pk, [C, A, C])).toEqual([C, A]);
});

test('firstReachableVoiceBroker skips unreachable brokers, and private ones the user did not choose', async () => {
  const up = () => new Response(null, { status: 204 });
  answerWith({ [B]: () => new Response('hello'), [C]: up, 'https://192.168.1.2': up });
  expect(await firstReachableVoiceBroker(room.pk, [A, B, C, 'https://192.168.1.2'])).toBe(C);
  expect(asked).not.toContain('https://192.168.1.2');
  setPreferredVoiceServer('192.168.1.2');
  expect(await firstReachableVoiceBroker(room.pk)).toBe('https://192.168.1.2');
  // A community that names brokers uses no others.
  expect(await firstReachableVoiceBroker(room.pk, [A])).toBeUndefined();
});

test('requestVoiceTokenFromAny proves the room key, and gets a token from the next working broker', async () => {
  let proof: NostrEvent | undefined;
  answerWith({
    [A]: () => new Response(null, { status: 503 }),
    [B]: ({ headers }) => {
      const { Authorization: header } = headers as { Authorization: string };
      proof = JSON.parse(atob(header.replace(/^Tavrine /, ''))) as NostrEvent;
      return Response.json({ ...TOKEN, url: 'WSS://media.example' });
    },
  });
  expect(await requestVoiceTokenFromAny(['', A, undefined, A, B, C], room)).toEqual({
    ...TOKEN,
    url: 'WSS://media.example',
    origin: B,
  });
  expect(asked).toEqual([A, B]);
  expect(proof && verifyEvent(proof)).toBe(true);
  expect(proof).toMatchObject({ pubkey: room.pk, kind: 27_235 });
  expect(proof?.tags).toContainEqual(['u', `${B}/.well-known/tavrine/av/${room.pk}`]);
});

test.each([
  ['an empty list of brokers', [], {}, 'No voice server to request a token from'],
  ['a refused request', [A], new Response(null, { status: 401 }), 'HTTP 401'],
  [
    'an answer without a valid identity',
    [A],
    Response.json({ ...TOKEN, identity: 7 }),
    'missing token, url, or identity',
  ],
  ['a media server without encryption', [A], Response.json({ ...TOKEN, url: 'https://media.example' }), 'non-wss'],
  ['a broker at a private address', ['https://10.0.0.1'], Response.json(TOKEN), 'No reachable voice server'],
])('requestVoiceTokenFromAny rejects for %s', async (_, origins, answer, reason) => {
  vi.stubGlobal('fetch', async () => answer);
  await expect(requestVoiceTokenFromAny(origins, room)).rejects.toThrow(reason);
});
