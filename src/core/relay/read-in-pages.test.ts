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
  ['less than it gives at a time', [5, 9]],
  ['as much as it gives at a time', Array.from({ length: 10 }, (_, age) => age)],
  ['more, with several in one second', Array.from({ length: 35 }, (_, index) => Math.floor(index / 4))],
  ['older ones behind a second that fills a page', [...Array.from({ length: 10 }, () => 5), 8, 9]],
])('a relay that has %s is read to the end, each event once', async (_, ages) => {
  const events = writtenAt(ages);
  relay.add(...events);
  expect(await readAll()).toEqual(events.map(({ id }) => id).toSorted());
});

test('it fails when the relay does not answer to the end', async () => {
  relay.add(...writtenAt([1, 2, 3]));
  relay.script({ closeRequests: 'error: busy' });
  await expect(readAll()).rejects.toThrow();
});
