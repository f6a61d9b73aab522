import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { resetClockOffset, setClockOffset, sleep } from '../clock.ts';
import type { EventTemplate, NostrEvent } from '../contracts/events.ts';
import type { EventStore } from '../contracts/store.ts';
import type { Release } from '../contracts/release.ts';
import { runExitResets } from '../exit-resets.ts';
import { CachingQueryLayer } from '../relay/caching-query-layer.ts';
import { watchRelayClock } from '../relay/relay-clock.ts';
import type { OpenSocket } from '../relay/relay-link.ts';
import { RoutedRelayPool } from '../relay/relay-pool.ts';
import { getEventStore } from '../store/event-store.ts';
import { startTestRelay, type RelayScript, type TestRelay } from '../../../test/network/relay.ts';
import { registerWireHandler } from './router.ts';
import { startWire } from './start-wire.ts';
import { advanceWireCursor, readWireCursor, wireCursorsReady } from './wire-cursors.ts';
import { setWireInputs } from './wire-inputs.ts';

const NOW = Math.floor(Date.now() / 1000);
const LAST_VISIT = NOW - 3600;
const author = generateSecretKey();
const authors = [getPublicKey(author)];
const sign = (event: Partial<EventTemplate> = {}, key = author): NostrEvent =>
  finalizeEvent({ kind: 1, content: '', tags: [], created_at: NOW, ...event }, key);
/** One event per second, newest first. */
const history = (count: number, content = 'stored') =>
  Array.from({ length: count }, (_, age) => sign({ content, created_at: NOW - 20 - age }));
const sorted = (events: readonly (NostrEvent | string)[]) =>
  events.map((event) => (typeof event === 'string' ? event : event.id)).toSorted();

let relays: [bad: TestRelay, good: TestRelay];
let pool: CachingQueryLayer;
/** The ids of all events passed to the store, including repeated ones. */
let arrived: string[];
let refusesToStore: boolean;
let refusedCount: number;
/** Events are stored once this resolves. */
let storeIsReady: Promise<void>;
let stop: Release = () => {};

function start(): void {
  const eventStore = getEventStore().then((store): EventStore => ({
    ...store,
    async event(event, options) {
      if (refusesToStore) {
        refusedCount++;
        throw new Error('The disk is full');
      }
      arrived.push(event.id);
      await storeIsReady;
      return store.event(event, options);
    },
  }));
  stop = startWire({ nostr: pool, eventStore });
}
const NOTES = { kinds: [1], authors };
const subscribe = (filter = NOTES) =>
  setWireInputs(
    'test',
    relays.map(({ url }) => ({ relay: url, filters: [filter] })),
  );
const requestsOf = (relay: TestRelay) => relay.received.filter(([type]) => type === 'REQ').length;

beforeEach(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new CachingQueryLayer(new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket));
  arrived = [];
  refusesToStore = false;
  refusedCount = 0;
  storeIsReady = Promise.resolve();
  await wireCursorsReady();
  // This device was away for an hour.
  for (const { url } of relays) advanceWireCursor(url, [NOTES], LAST_VISIT);
  subscribe();
});
afterEach(async () => {
  stop();
  setWireInputs('test', []);
  await runExitResets();
  vi.useRealTimers();
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

describe('a faulty relay does not affect the other one', () => {
  const forged = { ...sign({ content: 'forged' }), sig: 'ab'.repeat(64) };
  const altered = { ...sign({ content: 'before' }), content: 'after' };
  const huge = sign({ content: 'x'.repeat(1_000_000) });
  const junk = ['{', 'null', '[]', '["EVENT","$ID"]', '["EVENT","$ID",{"id":7}]', '["EOSE"]', '["CLOSED","x","y"]'];

  test.each<[string, RelayScript, NostrEvent[], arrives: boolean]>([
    ['if it refuses connections', { down: true }, [], false],
    ['if it never answers', { silent: true }, [], false],
    ['if it closes requests', { closeRequests: 'error: busy' }, [], false],
    ['if it sends malformed frames', { junk }, [], true],
    ['if it sends wrong signatures and ids', {}, [forged, altered], true],
    ['if it sends an event of 1 MB', {}, [huge], true],
  ])('%s', async (name, script, own, arrives) => {
    // With the same events in each test, those of the previous one could still count as known.
    const [badEvents, goodEvents] = [history(20, `bad relay ${name}`), history(20, `good relay ${name}`)];
    relays[0].script(script);
    relays[0].add(...badEvents, ...own);
    relays[1].add(...goodEvents, ...badEvents.slice(0, 5));
    start();
    const expected = sorted([...goodEvents, ...badEvents.slice(0, arrives ? 20 : 5), ...own.filter((e) => e === huge)]);
    await expect.poll(() => sorted(arrived)).toEqual(expected);

    const late = sign({ content: `live ${name}` });
    relays[1].add(late);
    await expect.poll(() => arrived.at(-1)).toBe(late.id);
    expect(arrived).toHaveLength(expected.length + 1);
  });
});

test('a visit with a clock that ran ahead hides no later events', async () => {
  setClockOffset(3_600_000);
  for (const { url } of relays) advanceWireCursor(url, [NOTES], NOW + 3_600);
  resetClockOffset();
  const events = [sign({ created_at: NOW - 1_200 }), sign({ created_at: NOW - 10 })];
  relays[0].add(...events);
  start();
  await expect.poll(() => sorted(arrived)).toEqual(sorted(events));
});

test('no relay counts as read while events that another one has sent too are being stored', async () => {
  let finishStoring = () => {};
  storeIsReady = new Promise((resolve) => {
    finishStoring = resolve;
  });
  const event = sign({ created_at: NOW - 10 });
  const cursors = () => relays.map(({ url }) => readWireCursor(url, NOTES));
  for (const relay of relays) relay.add(event);
  start();
  await expect.poll(() => arrived.length).toBe(1);
  await sleep(500);
  expect(cursors()).toEqual([LAST_VISIT, LAST_VISIT]);
  finishStoring();
  await expect.poll(cursors).toEqual([event.created_at, event.created_at]);
});

test('a flood of events is handled in batches, not one by one', async () => {
  const batches: number[] = [];
  onTestFinished(
    registerWireHandler('streams', {
      accepts: ({ kind }) => kind === 1,
      async take(events) {
        batches.push(events.length);
        await sleep(20);
        return {};
      },
    }),
  );
  start();
  await expect.poll(() => relays.map(requestsOf)).toEqual([1, 1]);
  const flood = history(300);
  relays[0].add(...flood);
  await expect.poll(() => batches.reduce((all, count) => all + count, 0)).toBe(300);
  expect(batches.length).toBeLessThan(30);
});

describe('over time', () => {
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['Date', 'performance', 'setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
  });

  const catchUpTo = async (events: readonly NostrEvent[]) => {
    const cursorLater = async () => {
      await vi.advanceTimersByTimeAsync(200);
      return readWireCursor(relays[0].url, NOTES);
    };
    await expect.poll(cursorLater).toBe(events[0]!.created_at);
  };

  test('an interrupted catch-up starts again at the last visit', async () => {
    const events = history(300);
    relays[0].script({ cutAfter: 200 });
    relays[0].add(...events);
    start();
    await expect.poll(() => arrived.length).toBe(200);
    stop();
    expect(readWireCursor(relays[0].url, NOTES)).toBe(LAST_VISIT);

    relays[0].script();
    start();
    await catchUpTo(events);
    expect(sorted(arrived)).toEqual(sorted(events));
  });

  test('all 500 events arrive although the relay cuts the socket after every 50', async () => {
    const events = history(500);
    relays[0].script({ cutAfter: 50 });
    relays[0].add(...events);
    start();
    await catchUpTo(events);
    expect(sorted(arrived)).toEqual(sorted(events));
  });

  test('events that could not be stored arrive again, also from a relay that cuts sockets', async () => {
    const events = history(3);
    relays[0].script({ cutAfter: 2 });
    relays[0].add(...events);
    refusesToStore = true;
    start();
    await expect.poll(() => refusedCount).toBe(2);
    refusesToStore = false;
    await catchUpTo(events);
    expect(sorted(arrived)).toEqual(sorted(events));
  });

  test('a relay that ignores a request gets it again after half a minute', async () => {
    relays[0].script({ silent: true });
    relays[0].add(...history(3));
    start();
    await expect.poll(() => requestsOf(relays[0])).toBe(1);
    relays[0].script();
    await vi.advanceTimersByTimeAsync(29_000);
    expect(requestsOf(relays[0])).toBe(1);
    await vi.advanceTimersByTimeAsync(7_000);
    await expect.poll(() => arrived.length).toBe(3);
  });

  test('a relay that has become silent is detected by a probe, and gets the request again', async () => {
    start();
    await expect.poll(() => relays.map(requestsOf)).toEqual([1, 1]);
    await vi.advanceTimersByTimeAsync(100);
    relays[0].script({ silent: true });
    await vi.advanceTimersByTimeAsync(51_000);
    await expect.poll(() => relays.map(requestsOf)).toEqual([2, 2]);
    relays[0].script();
    relays[0].add(...history(1));
    await vi.advanceTimersByTimeAsync(22_000);
    await expect.poll(() => relays.map(requestsOf)).toEqual([3, 2]);
  });

  test('a filter that is replaced before the relay clock is known is never requested', async () => {
    vi.stubGlobal('location', { origin: 'https://ostrel.example' });
    vi.stubGlobal('fetch', () => new Promise(() => {}));
    onTestFinished(watchRelayClock());
    onTestFinished(() => void vi.unstubAllGlobals());
    start();
    await vi.advanceTimersByTimeAsync(100);
    stop();
    subscribe({ kinds: [1, 2], authors });
    start();
    await vi.advanceTimersByTimeAsync(3_100);
    relays[0].add(...history(1));
    await expect.poll(() => arrived.length).toBe(1);
    expect(relays.map(requestsOf)).toEqual([1, 1]);
  });

  test('changes of the plan are delayed and combined, unless they only add something', async () => {
    start();
    await expect.poll(() => relays.map(requestsOf)).toEqual([1, 1]);
    for (const kind of [2, 3, 4]) {
      subscribe({ kinds: [kind], authors });
      await vi.advanceTimersByTimeAsync(1_000);
    }
    expect(relays.map(requestsOf)).toEqual([1, 1]);
    await vi.advanceTimersByTimeAsync(600);
    await expect.poll(() => relays.map(requestsOf)).toEqual([2, 2]);

    subscribe({ kinds: [1, 4], authors });
    await vi.advanceTimersByTimeAsync(200);
    await expect.poll(() => relays.map(requestsOf)).toEqual([3, 3]);
    relays[0].add(sign());
    await expect.poll(() => arrived.length).toBe(1);
  });
});
