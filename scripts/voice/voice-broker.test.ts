import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { answerVoiceRequests } from './voice-broker.ts';

const ORIGIN = 'https://voice.example';
const [roomKey, otherKey] = [generateSecretKey(), generateSecretKey()];
const path = `/.well-known/tavrine/av/${getPublicKey(roomKey)}`;

const server = createServer(
  answerVoiceRequests({ key: 'club', secret: 'kept', origin: ORIGIN, mediaUrl: 'wss://media.example' }),
);
let address = '';
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

function prove(key = roomKey, { ageSecs = 0, url = ORIGIN + path } = {}): string {
  const tags = [
    ['u', url],
    ['method', 'GET'],
  ];
  const createdAt = Math.floor(Date.now() / 1000) - ageSecs;
  const event = finalizeEvent({ kind: 27_235, content: '', tags, created_at: createdAt }, key);
  return `Tavrine ${Buffer.from(JSON.stringify(event)).toString('base64')}`;
}
const ask = (proof: string) => fetch(address + path, { headers: { Authorization: proof } });

test('the broker issues one token per proof, valid only for the room of the key that signed it', async () => {
  const proof = prove();
  const { token, url } = (await (await ask(proof)).json()) as { token: string; url: string };
  expect(url).toBe('wss://media.example');
  const claims: unknown = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
  expect(claims).toMatchObject({ iss: 'club', video: { room: `${ORIGIN}/${getPublicKey(roomKey)}`, roomJoin: true } });
  expect((await ask(proof)).status).toBe(401);
});

test.each([
  ['a proof by the key of another call', prove(otherKey)],
  ['an expired proof', prove(roomKey, { ageSecs: 90 })],
  ['a proof for another broker', prove(roomKey, { url: `https://other.example${path}` })],
  ['an empty object instead of a proof', 'Tavrine e30='],
])('the broker rejects %s with status 401', async (_, proof) => expect((await ask(proof)).status).toBe(401));
