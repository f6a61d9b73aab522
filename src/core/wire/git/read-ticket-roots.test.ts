import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { runExitResets } from '../../exit-resets.ts';
import { parseRepositoryAddress } from '../../nostr/repository-address.ts';
import type { OpenSocket } from '../../relay/relay-link.ts';
import { RoutedRelayPool } from '../../relay/relay-pool.ts';
import { getEventStore } from '../../store/event-store.ts';
import { resetKvPrefixMaps } from '../../store/kv-prefix-map.ts';
import { setDatabaseLost } from '../../store/new-database.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { wireBootRecords, wireCursorsReady } from '../wire-cursors.ts';
import { readTicketRoots } from './read-ticket-roots.ts';

const NOW = Math.floor(Date.now() / 1000);
const key = generateSecretKey();
const coordinate = `30617:${getPublicKey(key)}:boats`;
const issue = (age: number) =>
  finalizeEvent({ kind: 1621, content: `${age}`, tags: [['a', coordinate]], created_at: NOW - age }, key);

let relay: TestRelay;
let pool: RoutedRelayPool;
beforeEach(async () => {
  relay = await startTestRelay({ maxEvents: 20 });
  const chosen = [relay.url];
  const relaySets = { poolReadRelays: chosen, preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
});
afterEach(async () => {
  await runExitResets();
  await pool.close();
  await relay.close();
});

async function read() {
  const repositories = [{ address: parseRepositoryAddress(coordinate)!, relays: [relay.url] }];
  const { signal } = new AbortController();
  return (await readTicketRoots({ pool, store: await getEventStore(), repositories, signal })).roots;
}

test('readTicketRoots completes an interrupted read, and later requests only new tickets', async () => {
  const issues = Array.from({ length: 70 }, (_, index) => issue(10_000 + index));
  const comment = {
    kind: 1111,
    content: 'Yes',
    created_at: NOW,
    tags: [
      ['E', issues[69]!.id],
      ['K', '1621'],
    ],
  };
  relay.add(...issues, finalizeEvent(comment, key));

  // The relay refuses everything after the first page.
  let asked = 0;
  relay.script({
    closeRequests: (filters) => (filters[0]?.kinds?.includes(1621) && ++asked > 1 ? 'error: busy' : undefined),
  });
  expect(await read()).toHaveLength(20);
  relay.script();
  expect(await read()).toHaveLength(70);
  expect(await (await getEventStore()).query([{ kinds: [1111] }])).toMatchObject([{ content: 'Yes' }]);

  const before = relay.received.length;
  relay.add(issue(1));
  expect(await read()).toHaveLength(71);
  const requests = relay.received.slice(before).map((frame) => JSON.stringify(frame));
  const forTickets = requests.filter((text) => /"kinds":\[1618,1621\]/.test(text));
  expect(forTickets.filter((text) => !text.includes('"since"'))).toEqual([]);
});

test('after the browser has deleted the database of a page, the next page reads all tickets again', async () => {
  setDatabaseLost(true);
  onTestFinished(() => setDatabaseLost(false));
  relay.add(issue(10_000));
  expect(await read()).not.toEqual([]);
  resetKvPrefixMaps();
  await wireCursorsReady();
  expect(wireBootRecords.get(relay.url)).toBeUndefined();
});
