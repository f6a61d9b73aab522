import { getEventHash } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { startTestRelay } from '../../../test/network/relay.ts';
import { RelayConnection } from './relay-connection.ts';
import type { OpenSocket } from './relay-link.ts';

const pubkeyOf = (index: number) => index.toString(16).padStart(64, '0');

test('a request for 2,500 authors is split, yields a single EOSE and continues live', async () => {
  const relay = await startTestRelay({ maxChars: 65_536 });
  const write = (author: number) => {
    const rumor = { kind: 4, pubkey: pubkeyOf(author), created_at: 1_000 + author, tags: [], content: '' };
    relay.add({ ...rumor, id: getEventHash(rumor), sig: '' });
  };
  [0, 1_100, 2_499].forEach(write);
  const openSocket = ((url) => new WebSocket(url)) as OpenSocket;
  const connection = new RelayConnection(relay.url, { openSocket, skipVerify: () => true });
  const authors = Array.from({ length: 2_500 }, (_, index) => pubkeyOf(index));
  const heard: string[] = [];
  for await (const message of connection.req([{ kinds: [4], authors }, { kinds: [7] }], { isLasting: true })) {
    heard.push(message[0]);
    if (message[0] === 'EOSE') write(1_200);
    if (heard.length === 5) break;
  }
  expect(heard).toEqual(['EVENT', 'EVENT', 'EVENT', 'EOSE', 'EVENT']);
  await connection.close();
  await relay.close();
});
