import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { legacyConversations, legacyFilters } from './legacy-messages.ts';
import { LegacySource } from './legacy-source.ts';

let relays: [TestRelay, TestRelay];
let floors: Map<RelayUrl, number>;
let [me, ana] = [new Person(), new Person()];

beforeAll(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
});
afterEach(async () => {
  await closeConnections();
  for (const relay of relays) relay.clear();
  for (const relay of relays) relay.script();
});
afterAll(() => Promise.all(relays.map((relay) => relay.close())));

function sourceOf(): LegacySource {
  const context = me.context(relays.map(({ url }) => url));
  const filters = legacyFilters(me.pubkey, [ana.pubkey], ana.pubkey);
  return new LegacySource(context, getEventStore(), filters, {
    read: (relay) => floors.get(relay),
    write: (relay, secs) => void floors.set(relay, secs),
  });
}
const countStored = async (source: LegacySource) => (await source.readStored(1_000)).events.length;
const { signal } = new AbortController();

test('paging loses no messages that share a second, even if the relay sends small pages', async () => {
  [me, ana, floors] = [new Person(), new Person(), new Map()];
  const now = nowSeconds();
  const messages = Array.from({ length: 90 }, (_, at) => ana.legacyDm(me, `${at}`, now - 100 * Math.floor(at / 9)));
  relays[0].add(...(await Promise.all(messages)));
  relays[0].script({ maxEvents: 20 });
  const source = sourceOf();
  await source.fetchNew(signal);
  expect(await countStored(source)).toBeLessThan(90);
  while (source.hasMore) await source.fetchOlder();
  expect(await countStored(source)).toBe(90);
});

test('messages that are dated far in the future hide no others', async () => {
  [me, ana, floors] = [new Person(), new Person(), new Map()];
  const now = nowSeconds();
  const messages = Array.from({ length: 60 }, (_, at) => ana.legacyDm(me, 'in 2100', 4_102_444_800 + at));
  relays[0].add(await ana.legacyDm(me, 'now', now), ...(await Promise.all(messages)));
  relays[0].script({ maxEvents: 20 });
  const source = sourceOf();
  await source.fetchNew(signal);
  const { events, isWhole } = await source.readStored(2);
  expect([events.length, events.at(-1)?.created_at, isWhole]).toEqual([61, now, true]);
});

test('a relay that was unavailable is asked for everything since its last answer', async () => {
  [me, ana, floors] = [new Person(), new Person(), new Map()];
  const hourAgo = nowSeconds() - 3_600;
  for (const { url } of relays) floors.set(url, hourAgo);
  relays[1].add(await ana.legacyDm(me, 'anybody?', hourAgo + 60));
  relays[1].script({ closeRequests: 'error: restarting' });
  expect(await sourceOf().fetchNew(signal)).toBe(true);
  relays[1].script();
  const source = sourceOf();
  await source.fetchNew(signal);
  expect(await countStored(source)).toBe(1);
  relays[0].script({ closeRequests: 'error: restarting' });
  relays[1].script({ closeRequests: 'error: restarting' });
  expect(await sourceOf().fetchNew(signal)).toBe(false);
});

test('legacyConversations returns the newest message, and whether the account has written', async () => {
  const [bo, cy, eve] = [new Person(), new Person(), new Person()];
  const [question, answer, spam, own, ahead, alone] = await Promise.all([
    me.legacyDm(ana, 'question', 1),
    ana.legacyDm(me, 'answer', 2),
    eve.legacyDm(me, 'spam', 4),
    bo.legacyDm(me, 'hi', 3),
    ana.legacyDm(me, 'in 2100', 4_102_444_800),
    cy.legacyDm(me, 'in 2100', 4_102_444_800),
  ]);
  const events = [question, answer, spam, own, ahead, alone];
  expect(legacyConversations(events, me.pubkey, new Set([eve.pubkey]))).toEqual([
    { peer: bo.pubkey, latest: own, mine: false },
    { peer: ana.pubkey, latest: answer, mine: true },
    { peer: cy.pubkey, latest: { ...alone, created_at: 0 }, mine: false },
  ]);
});
