import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { setActivePubkey } from '../config/active-account.ts';
import type { SignedInUser } from '../contracts/account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import { parsePubkey, type RelayUrl } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';
import { runExitResets } from '../exit-resets.ts';
import type { OpenSocket } from '../relay/relay-link.ts';
import { RoutedRelayPool } from '../relay/relay-pool.ts';
import { getEventStore } from '../store/event-store.ts';
import { getLocalDb } from '../store/local-db.ts';
import { deliverEvent, publishToEachRelay } from './deliver-event.ts';
import { enqueueOutbox, hasUntakenEvents, listOutbox } from './outbox.ts';
import { startOutboxRetry } from './outbox-retry.ts';
import { completeTemplate, publishEvent, republishEvent, type PublishRequest } from './publish-event.ts';
import { sendOutbox } from './send-outbox.ts';
import { sendOwedEvents } from './send-owed-events.ts';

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
/** Opens a new page, which sends what is left. */
async function visit() {
  await runExitResets();
  await pool.close();
  pool = openPage();
  const { signal } = new AbortController();
  await Promise.all([sendOutbox(pool, 8_000, signal), sendOwedEvents(pool, 8_000, signal)]);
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
  setActivePubkey(user.pubkey);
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
    'replaces the client tag',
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
    'sets published_at on a first edition',
    { kind: 10_002 },
    [
      ['client', 'OSTREL'],
      ['published_at', '7'],
    ],
  ],
  [
    'copies published_at from the previous edition',
    { kind: 30_023, prev: { tags: [['published_at', '3']] } },
    [
      ['client', 'OSTREL'],
      ['published_at', '3'],
    ],
  ],
  [
    'sets no published_at if the previous edition has none',
    { kind: 10_002, prev: { tags: [] } },
    [['client', 'OSTREL']],
  ],
  [
    'keeps a given published_at',
    { kind: 0, tags: [['published_at', '1']] },
    [
      ['published_at', '1'],
      ['client', 'OSTREL'],
    ],
  ],
])('completeTemplate %s', (_, request, tags) => {
  expect(completeTemplate({ kind: 1, ...request }, 7)).toEqual({
    content: '',
    created_at: 7,
    kind: 1,
    ...request,
    prev: undefined,
    tags,
  });
});

test('an edition is dated after the one it replaces, also within one second or with a slow clock', async () => {
  const edition = { kind: 30_315, tags: [['d', 'general']] };
  const first = await publish(edition);
  const second = await publish(edition);
  expect(second.created_at).toBeGreaterThan(first.created_at);
  const prev = { ...second, created_at: second.created_at + 60 };
  expect((await publish({ ...edition, prev })).created_at).toBe(prev.created_at + 1);
});

describe('publishEvent rejects before it queues or sends anything', () => {
  const other = generateSecretKey();
  test.each<[string, Partial<PublishRequest>, SignedInUser | undefined, string]>([
    [
      'if both relay and relays are given',
      { relay: 'wss://a.example', relays: ['wss://b.example'] },
      user,
      'either relay or relays',
    ],
    ['if the relay set has no valid relay', { relays: ['https://x.example'] }, user, 'Add at least one relay'],
    ['if the relay has no valid address', { relay: 'https://x.example' }, user, 'Add at least one relay'],
    [
      'if the signer returns an event of another account',
      {},
      { ...user, signer: { ...user.signer, signEvent: async (template) => finalizeEvent({ ...template }, other) } },
      'does not match the currently selected account',
    ],
  ])('%s', async (_, request, as, message) => {
    await expect(publish(request, as)).rejects.toThrow(message);
    expect(await listOutbox()).toEqual([]);
    expect(relays.map(sentTo)).toEqual([0, 0, 0]);
  });

  test('if no user is signed in', async () => {
    const publishing = publishEvent({ nostr: pool, eventStore: getEventStore(), user: undefined }, { kind: 1 });
    await expect(publishing).rejects.toThrow('User is not logged in');
  });
});

test.each([
  ['the whole pool', () => ({}), [1, 1, 1]],
  ['one relay', () => ({ relay: urls[1] }), [0, 1, 0]],
  ['a set with a duplicate relay', () => ({ relays: [urls[0]!, `${urls[0]}/`, urls[2]!] }), [1, 0, 1]],
])(
  'publishEvent sends an event for %s once to each relay, and leaves none in the outbox',
  async (_, targets, expected) => {
    const event = await publish(targets());
    await vi.waitFor(() => expect(relays.map(sentTo)).toEqual(expected));
    expect(await listOutbox()).toEqual([]);
    await vi.waitFor(async () => {
      expect(await (await getEventStore()).query([{ ids: [event.id] }])).toMatchObject([{ content: 'hello' }]);
    });
  },
);

test('relays of a set that did not accept an event get it later', async () => {
  relays[0].script({ refuseEvents: 'error: disk full' });
  relays[1].script({ silent: true });
  await expect(publish({ relays: urls })).rejects.toMatchObject({
    name: 'PublishQueuedError',
    cause: { message: 'Queued for 2 relays that did not accept it' },
  });
  expect(await listOutbox()).toEqual([]);
  relays[1].script({ silent: false });
  await visit();
  expect(relays.map(contentsOf)).toEqual([[], ['hello'], ['hello']]);
});

test('a status is published once one relay accepts it, and retried on relays that did not block it', async () => {
  relays[1].script({ refuseEvents: 'error: disk full' });
  relays[2].script({ refuseEvents: 'blocked: no statuses' });
  await publish({ kind: 30_315, tags: [['d', 'general']] });
  expect(await hasUntakenEvents()).toBe(false);
  relays[1].script();
  relays[2].script();
  await visit();
  expect(relays.map(contentsOf)).toEqual([['hello'], ['hello'], []]);
});

describe('an event that one relay has', () => {
  const status = { kind: 30_315, tags: [['d', 'general']] };

  test('is only sent to the others by the account that wrote it', async () => {
    relays[1].script({ refuseEvents: 'restricted: members only' });
    await publish(status);
    const asked = sentTo(relays[1]);
    setActivePubkey(parsePubkey('b'.repeat(64))!);
    await visit();
    expect(sentTo(relays[1])).toBe(asked);
  });

  test('is replaced by its next edition', async () => {
    relays[1].script({ down: true });
    for (const content of ['one', 'two']) await publish({ ...status, content });
    relays[1].script();
    await visit();
    expect([sentTo(relays[1]), contentsOf(relays[1])]).toEqual([1, ['two']]);
  });

  test('is not sent any more once it is deleted, and every relay gets the deletion', async () => {
    relays[1].script({ down: true });
    const { id } = await publish(status);
    await publish({ kind: 5, tags: [['e', id]] });
    relays[1].script();
    await visit();
    expect(relays[1].events.map(({ kind }) => kind)).toEqual([5]);
  });

  test('is not sent to a relay that the account has removed, nor is its next edition', async () => {
    relays[2].script({ down: true });
    await publish(status);
    relays[2].script();
    urls = urls.slice(0, 2);
    await visit();
    await publish(status);
    await visit();
    expect(sentTo(relays[2])).toBe(0);
  });

  test('is not sent to a relay that the account has removed before any relay had the previous edition', async () => {
    relays[2].script({ down: true });
    await expect(publish({ ...status, relays: urls.slice(2) })).rejects.toThrow('queued');
    urls = urls.slice(0, 2);
    await visit();
    await publish({ ...status, relays: urls });
    relays[2].script();
    await visit();
    expect(sentTo(relays[2])).toBe(0);
  });

  test('also reaches a relay that the account has just left, if it has a deadline', async () => {
    relays[2].script({ down: true });
    const leave = finalizeEvent({ kind: 1059, content: 'bye', tags: [], created_at: 1_000 }, secretKey);
    await enqueueOutbox(leave, undefined, urls, { expiresAt: Date.now() + 60_000 });
    await deliverEvent(pool, leave, { relays: urls }, 8_000);
    relays[2].script();
    urls = urls.slice(0, 2);
    await visit();
    expect(contentsOf(relays[2])).toEqual(['bye']);
  });
});

test('a relay that never answers holds up no other events', async () => {
  script({ down: true });
  const contents = Array.from({ length: 8 }, (_, index) => `${index}`);
  for (const content of contents) await publish({ kind: 30_030, tags: [['d', content]], content }).catch(() => {});
  script();
  relays[2].script({ silent: true });
  deadlines.mockImplementation(() => new AbortController().signal);
  await visit();
  expect(contentsOf(relays[0]).toSorted()).toEqual(contents);
});

test('publishToEachRelay retries on relays that were down, but not if all relays refused', async () => {
  const sign = (content: string) => finalizeEvent({ kind: 30_078, content, tags: [], created_at: 1_000 }, secretKey);
  relays[0].script({ down: true });
  await publishToEachRelay(pool, urls, sign('link'), 'Not sent');
  script({ refuseEvents: 'error: busy' });
  await expect(publishToEachRelay(pool, urls, sign('another'), 'Not sent')).rejects.toThrow('Not sent');
  script();
  await visit();
  expect(contentsOf(relays[0])).toEqual(['link']);
});

test.each([
  ['refuse it', { refuseEvents: 'blocked: not now' }],
  ['are silent', { silent: true }],
  ['are down', { down: true }],
])('an event stays queued across a reload if all relays %s, and is sent once they accept', async (_, behaviour) => {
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
    ['with an unknown message', { refuseEvents: (event: NostrEvent) => (isLarge(event) ? 'no, thanks' : undefined) }],
    ['without an answer', { takesSilently: isLarge }],
  ])('is not queued if they refuse it %s', async (_, behaviour) => {
    await pool.group(urls).query([{ kinds: [0] }]);
    script(behaviour);
    const publishing = publish({ content, relays: urls });
    await expect(publishing).rejects.toMatchObject({ name: 'TooLargeError', limitedBy: 'relays' });
    expect(await listOutbox()).toEqual([]);
  });

  test('is not queued if the relays name a limit slightly below 64 KiB', async () => {
    script({ refuseEvents: (event) => (event.content.length > 61_000 ? 'invalid: event too large' : undefined) });
    const publishing = publish({ content: 'x'.repeat(62_000), relays: urls });
    await expect(publishing).rejects.toMatchObject({ name: 'TooLargeError', limitedBy: 'relays' });
    expect(await listOutbox()).toEqual([]);
  });

  test.each([
    ['are only busy', 'rate-limited: slow down'],
    ['only accept their members', 'restricted: members only'],
  ])('is queued if they %s', async (_, refuseEvents) => {
    await pool.group(urls).query([{ kinds: [0] }]);
    script({ refuseEvents });
    await expect(publish({ content, relays: urls })).rejects.toMatchObject({ name: 'PublishQueuedError' });
  });

  test('is queued if only another relay is connected', async () => {
    const [own, other] = relays;
    urls = [own.url];
    pool = openPage();
    own.script({ down: true });
    await pool.relay(other.url).query([{ kinds: [0] }]);
    await expect(publish({ content })).rejects.toMatchObject({ name: 'PublishQueuedError' });
  });

  test('is queued if the account has no relays at the moment', async () => {
    urls = [];
    pool = openPage();
    await expect(publish({ content: 'x'.repeat(62_000) })).rejects.toMatchObject({ name: 'PublishQueuedError' });
  });

  test('stays queued while they are down, and leaves the outbox once they refuse it', async () => {
    script({ down: true });
    await expect(publish({ content, relays: urls })).rejects.toMatchObject({ name: 'PublishQueuedError' });
    expect(await listOutbox()).toHaveLength(1);
    script({ down: false, refuseEvents: 'no, thanks' });
    await pool.close();
    pool = openPage();
    const report = vi.fn<(message: string) => void>();
    stopRetrying = startOutboxRetry(pool, 8_000, report);
    await vi.waitFor(async () => expect(await listOutbox()).toHaveLength(0));
    expect(report).toHaveBeenCalledWith(expect.stringContaining('too large'));
  });
});

test('startOutboxRetry skips events that are being sent or are not due yet', async () => {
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

test('republishEvent sends a signed event unchanged, and rejects an unsigned one', async () => {
  const event = await publish({ relay: urls[0] });
  await republishEvent({ nostr: pool, user }, { event, relay: urls[1] });
  expect(relays[1].events).toMatchObject([{ id: event.id, sig: event.sig }]);
  expect(deadlines).toHaveBeenLastCalledWith(8_000);
  await republishEvent({ nostr: pool, user: { ...user, method: 'bunker' } }, { event });
  expect(deadlines).toHaveBeenLastCalledWith(30_000);
  const unsigned = republishEvent({ nostr: pool, user }, { event: { ...event, sig: '' } });
  await expect(unsigned).rejects.toThrow('Cannot re-publish an unsigned event');
});
