import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import type { SignedInUser } from '../contracts/account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import { parsePubkey, type RelayUrl } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';
import type { OpenSocket } from '../relay/relay-link.ts';
import { RoutedRelayPool } from '../relay/relay-pool.ts';
import { getEventStore } from '../store/event-store.ts';
import { getLocalDb } from '../store/local-db.ts';
import { publishToEachRelay } from './deliver-event.ts';
import { hasUntakenEvents, listOutbox } from './outbox.ts';
import { startOutboxRetry } from './outbox-retry.ts';
import { completeTemplate, publishEvent, republishEvent, type PublishRequest } from './publish-event.ts';

const secretKey = generateSecretKey();
const user: SignedInUser = {
  method: 'nsec',
  pubkey: parsePubkey(getPublicKey(secretKey))!,
  signer: {
    getPublicKey: async () => getPublicKey(secretKey),
    signEvent: async (template) => finalizeEvent({ ...template }, secretKey),
  },
};

let relays: [TestRelay, TestRelay, TestRelay];
let urls: RelayUrl[];
let pool: RoutedRelayPool;
let stopRetrying: Release = () => {};
const timeout = AbortSignal.timeout.bind(AbortSignal);
const deadlines = vi.spyOn(AbortSignal, 'timeout');

/** A new page on the same device: with its own sockets. */
function openPage() {
  const relaySets = { poolReadRelays: urls, preferredReadRelays: urls, poolWriteRelays: urls, poolSearchRelays: urls };
  return new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
}
const publish = (request: Partial<PublishRequest>, as: SignedInUser | undefined = user) =>
  publishEvent({ nostr: pool, eventStore: getEventStore(), user: as }, { kind: 1, content: 'hello', ...request });
const script = (change?: Parameters<TestRelay['script']>[0]) => {
  for (const relay of relays) relay.script(change);
};
const contentsOf = (relay: TestRelay) => relay.events.map(({ content }) => content);
const sentTo = (relay: TestRelay) => relay.received.filter(([type]) => type === 'EVENT').length;

beforeEach(async () => {
  relays = [await startTestRelay(), await startTestRelay(), await startTestRelay()];
  urls = relays.map(({ url }) => url);
  pool = openPage();
  // Shortens the time-outs.
  deadlines.mockImplementation((ms) => timeout(ms / 20));
});
afterEach(async () => {
  stopRetrying();
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
  const { kv } = getLocalDb();
  for (const { key } of await kv.list({ prefix: '' })) await kv.delete(key);
  deadlines.mockReset();
});

test.each([
  [
    'the program names itself',
    {
      tags: [
        ['client', 'x'],
        ['t', 'a'],
      ],
    },
    [
      ['t', 'a'],
      ['client', 'OSTREL'],
    ],
  ],
  [
    'a first edition notes its time',
    { kind: 10_002 },
    [
      ['client', 'OSTREL'],
      ['published_at', '7'],
    ],
  ],
  [
    'a later one keeps that of the first',
    { kind: 30_023, prev: { tags: [['published_at', '3']] } },
    [
      ['client', 'OSTREL'],
      ['published_at', '3'],
    ],
  ],
  ['or none, if the first had none', { kind: 10_002, prev: { tags: [] } }, [['client', 'OSTREL']]],
  [
    'one that is given stays',
    { kind: 0, tags: [['published_at', '1']] },
    [
      ['published_at', '1'],
      ['client', 'OSTREL'],
    ],
  ],
])('%s', (_, request, tags) => {
  expect(completeTemplate({ kind: 1, ...request }, 7)).toEqual({
    content: '',
    created_at: 7,
    kind: 1,
    ...request,
    prev: undefined,
    tags,
  });
});

test('an edition comes after the one that it replaces, also within one second and with a slower clock', async () => {
  const edition = { kind: 30_315, tags: [['d', 'general']] };
  const first = await publish(edition);
  const second = await publish(edition);
  expect(second.created_at).toBeGreaterThan(first.created_at);
  const prev = { ...second, created_at: second.created_at + 60 };
  expect((await publish({ ...edition, prev })).created_at).toBe(prev.created_at + 1);
});

describe('refused before anything is kept or sent', () => {
  const other = generateSecretKey();
  test.each<[string, Partial<PublishRequest>, SignedInUser | undefined, string]>([
    ['relay and relays', { relay: 'wss://a.example', relays: ['wss://b.example'] }, user, 'either relay or relays'],
    ['no relay in the set', { relays: ['https://x.example'] }, user, 'Add at least one relay'],
    ['a relay that is none', { relay: 'https://x.example' }, user, 'Add at least one relay'],
    [
      'an event of another account',
      {},
      { ...user, signer: { ...user.signer, signEvent: async (template) => finalizeEvent({ ...template }, other) } },
      'does not match the currently selected account',
    ],
  ])('%s', async (_, request, as, message) => {
    await expect(publish(request, as)).rejects.toThrow(message);
    expect(await listOutbox()).toEqual([]);
    expect(relays.map(sentTo)).toEqual([0, 0, 0]);
  });

  test('nobody signed in', async () => {
    const publishing = publishEvent({ nostr: pool, eventStore: getEventStore(), user: undefined }, { kind: 1 });
    await expect(publishing).rejects.toThrow('User is not logged in');
  });
});

test.each([
  ['the pool', () => ({}), [1, 1, 1]],
  ['one relay', () => ({ relay: urls[1] }), [0, 1, 0]],
  ['a set that names one relay twice', () => ({ relays: [urls[0]!, `${urls[0]}/`, urls[2]!] }), [1, 0, 1]],
])('an event for %s goes there once, and none is left waiting', async (_, targets, expected) => {
  const event = await publish(targets());
  await vi.waitFor(() => expect(relays.map(sentTo)).toEqual(expected));
  expect(await listOutbox()).toEqual([]);
  await vi.waitFor(async () => {
    expect(await (await getEventStore()).query([{ ids: [event.id] }])).toMatchObject([{ content: 'hello' }]);
  });
});

test('the relays of a set that did not take an event get it later', async () => {
  relays[0].script({ refuseEvents: 'error: disk full' });
  relays[1].script({ silent: true });
  await expect(publish({ relays: urls })).rejects.toMatchObject({
    name: 'PublishQueuedError',
    cause: { message: 'Queued for 2 relays that did not accept it' },
  });
  expect(await listOutbox()).toMatchObject([{ relays: urls.slice(0, 2) }]);
  relays[1].script({ silent: false });
  stopRetrying = startOutboxRetry(pool, 8_000);
  await vi.waitFor(async () => {
    expect(await listOutbox()).toMatchObject([
      { relays: [urls[0]], attempts: 1, lastError: '1 relay deliveries remain' },
    ]);
  });
  expect(relays.map(contentsOf)).toEqual([[], ['hello'], ['hello']]);
});

test('a status is set as soon as one relay has it, and the others get it later, unless they never accept it', async () => {
  relays[1].script({ refuseEvents: 'error: disk full' });
  relays[2].script({ refuseEvents: 'blocked: no statuses' });
  await publish({ kind: 30_315, tags: [['d', 'general']] });
  expect(await hasUntakenEvents()).toBe(false);
  await vi.waitFor(async () => expect(await listOutbox()).toMatchObject([{ relays: [urls[1]], isTaken: true }]));
  relays[1].script();
  stopRetrying = startOutboxRetry(pool, 8_000);
  await vi.waitFor(async () => expect(await listOutbox()).toEqual([]));
  expect(relays.map(contentsOf)).toEqual([['hello'], ['hello'], []]);
});

test('an edition for all relays reaches those that were away, but not if nobody took it at first', async () => {
  const sign = (content: string) => finalizeEvent({ kind: 30_078, content, tags: [], created_at: 1_000 }, secretKey);
  relays[0].script({ down: true });
  await publishToEachRelay(pool, urls, sign('link'), 'Not sent');
  await vi.waitFor(async () => expect(await listOutbox()).toMatchObject([{ relays: [urls[0]], isTaken: true }]));
  script({ refuseEvents: 'error: busy' });
  await expect(publishToEachRelay(pool, urls, sign('another'), 'Not sent')).rejects.toThrow('Not sent');
  script();
  stopRetrying = startOutboxRetry(pool, 8_000);
  await vi.waitFor(async () => expect(await listOutbox()).toEqual([]));
  expect(contentsOf(relays[0])).not.toContain('another');
});

test.each([
  ['refuse it', { refuseEvents: 'blocked: not now' }],
  ['are silent', { silent: true }],
  ['are down', { down: true }],
])('an event survives a reload when all relays %s, and goes out when one answers', async (_, behaviour) => {
  script(behaviour);
  const onQueued = vi.fn<(event: NostrEvent) => void>();
  await expect(publish({ onQueued })).rejects.toMatchObject({ name: 'PublishQueuedError' });
  expect(onQueued).toHaveBeenCalledTimes(1);

  await pool.close();
  pool = openPage();
  script();
  stopRetrying = startOutboxRetry(pool, 8_000);
  await vi.waitFor(async () => expect(await listOutbox()).toEqual([]));
  expect(contentsOf(relays[0])).toEqual(['hello']);
});

describe('an event that is too large for all relays', () => {
  const content = 'x'.repeat(70_000);
  const isLarge = (event: NostrEvent) => event.content.length > 65_536;

  test.each([
    ['in their own words', { refuseEvents: (event: NostrEvent) => (isLarge(event) ? 'no, thanks' : undefined) }],
    ['without a word', { takesSilently: isLarge }],
  ])('is not stored when they refuse it %s', async (_, behaviour) => {
    await pool.group(urls).query([{ kinds: [0] }]);
    script(behaviour);
    const publishing = publish({ content, relays: urls });
    await expect(publishing).rejects.toMatchObject({ name: 'TooLargeError', limitedBy: 'relays' });
    expect(await listOutbox()).toEqual([]);
  });

  test('waits for a connection, and then leaves the outbox', async () => {
    script({ down: true });
    await expect(publish({ content, relays: urls })).rejects.toMatchObject({ name: 'PublishQueuedError' });
    expect(await listOutbox()).toHaveLength(1);
    script({ down: false, refuseEvents: 'no, thanks' });
    await pool.close();
    pool = openPage();
    stopRetrying = startOutboxRetry(pool, 8_000);
    await vi.waitFor(async () => expect(await listOutbox()).toHaveLength(0));
  });
});

test('a retry leaves alone what is being sent and what is not due', async () => {
  script({ delayMs: 100 });
  const publishing = publish({ relay: urls[0] });
  await vi.waitFor(async () => expect(await listOutbox()).toHaveLength(1));
  const otherPage = openPage();
  stopRetrying = startOutboxRetry(otherPage, 8_000);
  await publishing;
  expect(sentTo(relays[0])).toBe(1);
  stopRetrying();

  script({ refuseEvents: 'blocked: not now' });
  const failedOnce = async (count: number) => {
    await expect(publish({ content: `note ${count}` })).rejects.toThrow('queued');
    stopRetrying = startOutboxRetry(otherPage, 8_000);
    const records = Array.from({ length: count }, () => expect.objectContaining({ attempts: 1 }) as unknown);
    await vi.waitFor(async () => expect(await listOutbox()).toEqual(records));
    stopRetrying();
  };
  await failedOnce(1);
  await failedOnce(2);
  await otherPage.close();
});

test('a signed event is sent again as it is, an unsigned one not', async () => {
  const event = await publish({ relay: urls[0] });
  await republishEvent({ nostr: pool, user }, { event, relay: urls[1] });
  expect(relays[1].events).toMatchObject([{ id: event.id, sig: event.sig }]);
  expect(deadlines).toHaveBeenLastCalledWith(8_000);
  await republishEvent({ nostr: pool, user: { ...user, method: 'bunker' } }, { event });
  expect(deadlines).toHaveBeenLastCalledWith(30_000);
  const unsigned = republishEvent({ nostr: pool, user }, { event: { ...event, sig: '' } });
  await expect(unsigned).rejects.toThrow('Cannot re-publish an unsigned event');
});
