import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { askWithin, readInPages } from './read-in-pages.ts';
import type { OpenSocket } from './relay-link.ts';
import { RoutedRelayPool } from './relay-pool.ts';

const NOW = Math.floor(Date.now() / 1000);
const author = generateSecretKey();
const writtenAt = (ages: readonly number[]) =>
  ages.map((age, index) => finalizeEvent({ kind: 1, content: `${index}`, tags: [], created_at: NOW - age }, author));

let relay: TestRelay;
let pool: RoutedRelayPool;
beforeEach(async () => {
  relay = await startTestRelay({ maxEvents: 10 });
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
});
afterEach(async () => {
  await pool.close();
  await relay.close();
});

const readAll = async () => {
  const ids: string[] = [];
  const onPage = (events: readonly { readonly id: string }[]) => ids.push(...events.map(({ id }) => id));
  await readInPages(askWithin(pool.relay(relay.url)), { filter: { kinds: [1], limit: 500 }, onPage });
  return ids.toSorted();
};

test.each([
  ['nothing', []],
  ['fewer events than its limit', [5, 9]],
  ['as many events as its limit', Array.from({ length: 10 }, (_, age) => age)],
  [
    'more events than its limit, with several in each second',
    Array.from({ length: 35 }, (_, index) => Math.floor(index / 4)),
  ],
  ['older events behind a second that fills a page', [...Array.from({ length: 10 }, () => 5), 8, 9]],
])('readInPages returns every event once from a relay that has %s', async (_, ages) => {
  const events = writtenAt(ages);
  relay.add(...events);
  expect(await readAll()).toEqual(events.map(({ id }) => id).toSorted());
});

test('readInPages rejects if the relay closes the request', async () => {
  relay.add(...writtenAt([1, 2, 3]));
  relay.script({ closeRequests: 'error: busy' });
  await expect(readAll()).rejects.toThrow();
});
