import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey, getEventHash, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { sleep } from '../clock.ts';
import { setActivePubkey } from '../config/active-account.ts';
import type { EventTemplate, NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { Pubkey } from '../contracts/ids.ts';
import type { RelayMessage } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { runExitResets } from '../exit-resets.ts';
import { CachingQueryLayer } from '../relay/caching-query-layer.ts';
import type { OpenSocket } from '../relay/relay-link.ts';
import { RoutedRelayPool } from '../relay/relay-pool.ts';
import { registerStreamAuthKeys } from '../relay/stream-auth.ts';
import type { AuthAccount } from '../relay/user-auth.ts';
import { getEventStore } from '../store/event-store.ts';
import { type MemoryRelay, startTestRelay, type RelayScript, type TestRelay } from '../../../test/network/relay.ts';
import { Backlog } from './backlog.ts';
import { registerWireHandler } from './router.ts';
import { startWire } from './start-wire.ts';
import { advanceWireCursor, readWireCursor, wireCursorsReady } from './wire-cursors.ts';
import { onWireHole, type WireHole } from './wire-holes.ts';
import { setWireInputs } from './wire-inputs.ts';

const NOW = Math.floor(Date.now() / 1000);
const LAST_VISIT = NOW - 7_200;
const CHANNELS = Array.from({ length: 20 }, (_, index) => index.toString(16).padStart(64, 'c'));
const GUESTBOOK = 'd'.repeat(64);
const CHANNEL_FILTER = { kinds: [1059], authors: CHANNELS };
const GUESTBOOK_FILTER = { kinds: [1059], authors: [GUESTBOOK] };
const GROUP_FILTER = { kinds: [1059], '#h': ['group'] };

const wrap = (pubkey: string, created_at: number, tags: string[][] = []): NostrEvent => {
  const event = { kind: 1059, pubkey, created_at, tags, content: `${wrapCount++}` };
  // The signatures of wraps aren't verified before they are opened.
  return { ...event, id: getEventHash(event), sig: '0'.repeat(128) };
};
let wrapCount = 0;
/** Alternates between all channels, newest first. */
const messages = (count: number, secsOf = (index: number) => NOW - 20 - index) =>
  Array.from({ length: count }, (_, index) => wrap(CHANNELS[index % CHANNELS.length]!, secsOf(index)));

let relay: TestRelay;
let pool: CachingQueryLayer;
let arrived: Set<string>;
/** How long the device takes to process a batch. */
let busyMs: number;
let stop: Release = () => {};

const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
const openPool = (account?: AuthAccount) =>
  new CachingQueryLayer(
    new RoutedRelayPool({ relaySets, ...(account && { account }) }, ((url) => new WebSocket(url)) as OpenSocket),
  );
const follow = (...filters: NostrFilter[]) => setWireInputs('test', [{ relay: relay.url, filters }]);
const start = () => {
  stop = startWire({ nostr: pool, eventStore: getEventStore() });
};
const cursor = (filter: NostrFilter = CHANNEL_FILTER) => readWireCursor(relay.url, filter);
const requests = () => relay.received.filter(([type]) => type === 'REQ');

beforeEach(async () => {
  relay = await startTestRelay();
  pool = openPool();
  arrived = new Set();
  busyMs = 0;
  const accepts = () => true;
  const take = async (events: readonly NostrEvent[]) => {
    for (const { id } of events) arrived.add(id);
    if (busyMs > 0) await sleep(busyMs);
    return {};
  };
  onTestFinished(registerWireHandler('streams', { accepts, take }));
  await wireCursorsReady();
  advanceWireCursor(relay.url, [CHANNEL_FILTER, GROUP_FILTER], LAST_VISIT);
  follow(CHANNEL_FILTER, GUESTBOOK_FILTER, GROUP_FILTER);
});
afterEach(async () => {
  stop();
  setWireInputs('test', []);
  await runExitResets();
  vi.useRealTimers();
  await pool.close();
  await relay.close();
});

const inGroup = (count: number) =>
  Array.from({ length: count }, (_, index) => wrap('e'.repeat(64), NOW - 3_000 - index, [['h', 'group']]));

describe('all events since the last visit arrive', () => {
  test.each<[string, RelayScript, () => NostrEvent[]]>([
    ['from a relay without a limit', {}, () => messages(900)],
    ['from a relay with a limit of 500 events', { maxEvents: 500 }, () => [...messages(1_100), ...inGroup(600)]],
    ['from a relay with a limit of 100 events', { maxEvents: 100 }, () => [...messages(1_100), ...inGroup(150)]],
    [
      'from a relay with one limit for all filters',
      { maxEvents: 100, sharesLimit: true },
      () => [...messages(250), ...inGroup(9)],
    ],
    [
      'if more wraps are dated in the future than fit into an answer',
      { maxEvents: 100 },
      () => [...messages(150, (index) => NOW + 3_600 + index), ...messages(150)],
    ],
    [
      'if hundreds of them share a second',
      { maxEvents: 100 },
      () => [...messages(600, () => NOW - 500), ...messages(150)],
    ],
  ])('%s', { timeout: 20_000 }, async (_, script, write) => {
    const events = write();
    relay.script(script);
    relay.add(...events);
    start();
    await expect.poll(() => arrived.size, { timeout: 15_000 }).toBe(events.length);
    await expect.poll(cursor).toBeGreaterThanOrEqual(Math.min(NOW, ...events.map(({ created_at }) => created_at)));
  });
});

/** Delays the answers to such requests by the relay with a limit of 100, until the release. */
function holdPages(isHeld: (filter: NostrFilter) => boolean): Release {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  relay.script({ maxEvents: 100, holdRequests: ([filter]) => (filter && isHeld(filter) ? released : undefined) });
  return release;
}

test('new messages arrive immediately, and the cursor waits for the older ones', async () => {
  const sendPages = holdPages(({ limit }) => limit !== undefined);
  relay.add(...messages(300));
  start();
  await expect.poll(() => arrived.size).toBe(100);
  const late = wrap(CHANNELS[0]!, NOW);
  relay.add(late);
  await expect.poll(() => arrived.has(late.id)).toBe(true);
  expect(cursor()).toBe(LAST_VISIT);
  sendPages();
  await expect.poll(cursor).toBe(NOW);
  expect(arrived.size).toBe(301);
});

test('events read before a reconnect or a change of the plan are not requested again', async () => {
  const sendOldPages = holdPages(({ until = Infinity }) => until < NOW - 1_000);
  const newChannel = 'f'.repeat(64);
  relay.add(...messages(1_500), ...Array.from({ length: 150 }, (_, index) => wrap(newChannel, NOW - 100 - index)));
  start();
  await expect.poll(() => arrived.size, { timeout: 10_000 }).toBeGreaterThan(950);
  const countBefore = requests().length;
  relay.cut();
  await expect.poll(() => requests().length).toBeGreaterThan(countBefore + 1);
  follow({ ...CHANNEL_FILTER, authors: [...CHANNELS, newChannel] }, GUESTBOOK_FILTER, GROUP_FILTER);
  await expect.poll(() => JSON.stringify(requests()).includes(newChannel)).toBe(true);
  expect(cursor()).toBe(LAST_VISIT);
  sendOldPages();
  await expect.poll(() => arrived.size, { timeout: 10_000 }).toBe(1_650);
  await expect.poll(cursor).toBe(NOW - 20);
  // Six pages for the rest, three for the new channel, and some requests that find nothing more.
  expect(requests().length - countBefore).toBeLessThan(20);
});

test('what a relay begins to hide is read once it asks for logins', async () => {
  const sk = generateSecretKey();
  const channel = getPublicKey(sk);
  registerStreamAuthKeys([{ pk: channel, sk }]);
  const sendPages = holdPages(({ limit }) => limit !== undefined);
  relay.add(...Array.from({ length: 300 }, (_, age) => wrap(channel, NOW - 20 - age)));
  follow({ kinds: [1059], authors: [channel] });
  start();
  await expect.poll(() => arrived.size).toBe(100);
  relay.script({ login: 'streams', asksAfterMs: 600 });
  sendPages();
  await expect.poll(() => arrived.size, { timeout: 10_000 }).toBe(300);
});

test('streams whose keys log in late are read as well', { timeout: 15_000 }, async () => {
  /** Like a slow device that signs many logins. */
  class SlowSocket extends WebSocket {
    override send(text: string): void {
      if (text.startsWith('["AUTH"')) setTimeout(() => super.send(text), 3_500);
      else super.send(text);
    }
  }
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  await pool.close();
  pool = new CachingQueryLayer(new RoutedRelayPool({ relaySets }, ((url) => new SlowSocket(url)) as OpenSocket));
  relay.script({ login: 'streams' });
  const sk = generateSecretKey();
  const pk = getPublicKey(sk) as Pubkey;
  registerStreamAuthKeys([{ pk, sk }], [relay.url]);
  relay.add(wrap(pk, NOW - 30));
  follow({ kinds: [1059], authors: [pk] });
  start();
  await expect.poll(() => arrived.size, { timeout: 10_000 }).toBe(1);
});

test('all comments on a ticket are read, although the relay limits its answers', async () => {
  const ticket = 'a'.repeat(64);
  const comments = Array.from({ length: 60 }, (_, age) =>
    finalizeEvent(
      { kind: 1111, content: '', tags: [['E', ticket]], created_at: NOW - 9_000 - age },
      generateSecretKey(),
    ),
  );
  relay.script({ maxEvents: 25 });
  relay.add(...comments);
  follow({ kinds: [1111], '#E': [ticket], since: NOW - 10_000, limit: 4_000 });
  start();
  await expect.poll(() => arrived.size).toBe(60);
});

test.each([
  ['within a minute', 60_000, Infinity],
  ['within two minutes, while other requests are answered too', 120_000, 1_000],
])('5,000 events from a relay that allows ten requests a minute arrive %s', { timeout: 60_000 }, async (...row) => {
  const [, withinMs, lookupEveryMs] = row;
  vi.useFakeTimers({ toFake: ['Date', 'performance', 'setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
  const startMs = Date.now();
  relay.script({ maxEvents: 100, requestsPerMinute: 10 });
  const inBusyChannel = messages(500).map(({ created_at }) => wrap(CHANNELS[0]!, created_at));
  relay.add(...messages(4_500), ...inBusyChannel);
  start();
  const failures: unknown[] = [];
  let lookups = 0;
  const countLater = async () => {
    if (Date.now() - startMs > (lookups + 1) * lookupEveryMs) {
      const profile = { kinds: [0], authors: [`${lookups++}`.padStart(64, '0')] };
      const answer = pool.relay(relay.url).queryStrict([profile], { timeoutMs: 8_000 });
      answer.catch((error: unknown) => failures.push(error));
    }
    await vi.advanceTimersByTimeAsync(500);
    return arrived.size;
  };
  await expect.poll(countLater, { timeout: 50_000, interval: 5 }).toBe(5_000);
  expect(Date.now() - startMs).toBeLessThan(withinMs);
  expect(failures).toEqual([]);
});

test('the cursor of one feature hides no events from a feature that subscribes later', async () => {
  follow(GROUP_FILTER);
  relay.add(...inGroup(1), ...messages(5, () => NOW - 6_000));
  start();
  await expect.poll(() => cursor(GROUP_FILTER)).toBe(NOW - 3_000);
  follow(GROUP_FILTER, CHANNEL_FILTER);
  await expect.poll(() => arrived.size).toBe(6);
});

test('the cursor of one account hides no events from another account', async () => {
  onTestFinished(() => setActivePubkey(null));
  relay.add(...messages(5, () => NOW - 6_000));
  setActivePubkey('1'.repeat(64) as Pubkey);
  advanceWireCursor(relay.url, [CHANNEL_FILTER], NOW);
  setActivePubkey(null);
  start();
  await expect.poll(() => arrived.size).toBe(5);
});

test.each([
  ['channel', CHANNEL_FILTER, 'authors', [wrap(CHANNELS[0]!, NOW - 30), wrap('f'.repeat(64), NOW - 6_000)]],
  ['group', GROUP_FILTER, '#h', [30, 6_000].map((age) => wrap('e'.repeat(64), NOW - age, [['h', `${age}`]]))],
] as const)('a %s that is added after its relay was read is read from the last visit on', async (...row) => {
  const [, filter, list, [known, late]] = row;
  const valueOf = ({ pubkey, tags }: NostrEvent) => (list === 'authors' ? pubkey : tags[0]![1]!);
  relay.add(known!, late!);
  follow({ ...filter, [list]: [valueOf(known!)] });
  start();
  await expect.poll(() => cursor(filter)).toBe(known!.created_at);
  follow({ ...filter, [list]: [valueOf(known!), valueOf(late!)] });
  await expect.poll(() => arrived.has(late!.id)).toBe(true);
});

describe('skipped events are reported', () => {
  test('after an absence of more than a week, and the cursor waits until the report is stored', async () => {
    const notes = { kinds: [1], authors: CHANNELS };
    const lastVisit = NOW - 10 * 86_400;
    advanceWireCursor(relay.url, [notes], lastVisit);
    follow(notes);
    const holes: WireHole[] = [];
    let isFull = true;
    onTestFinished(
      onWireHole((hole) => {
        holes.push(hole);
        if (isFull) throw new Error('The disk is full');
      }),
    );
    start();
    await expect.poll(() => holes.length).toBe(1);
    stop();
    expect(cursor(notes)).toBe(lastVisit);
    isFull = false;
    relay.add({ ...wrap(CHANNELS[0]!, NOW - 5), kind: 1 });
    start();
    await expect.poll(() => holes.length).toBe(2);
    expect(holes[1]).toEqual({
      relay: relay.url,
      filter: notes,
      sinceSecs: lastVisit,
      untilSecs: expect.closeTo(Date.now() / 1000 - 7 * 86_400, -2),
    });
  });

  test('if a relay sends events endlessly', async () => {
    const relayOfFloods = {
      async *req([{ until }]: readonly [NostrFilter]): AsyncGenerator<RelayMessage> {
        // The first answer never ends.
        const count = until === undefined ? Infinity : 50;
        for (let age = 0; age < count; age++) yield ['EVENT', '', wrap(CHANNELS[0]!, (until ?? NOW) - age)];
        yield ['EOSE', ''];
      },
    };
    const backlog = new Backlog(0);
    const filter = { ...CHANNEL_FILTER, authors: CHANNELS.slice(0, 1) };
    backlog.want([filter], NOW);
    const leftOut: [NostrFilter, number][] = [];
    const leaveOut = async (...hole: [NostrFilter, number]) => void leftOut.push(hole);
    const keep = () => Promise.resolve();
    const { signal } = new AbortController();
    await backlog.read({ relay: relayOfFloods, signal, keep, leaveOut, onHidden: () => {} });
    expect(leftOut).toEqual([[expect.objectContaining(filter), NOW - 999 - 199 * 49]]);
  });
});

describe('after a login that took long', () => {
  const sk = generateSecretKey();
  const pubkey = getPublicKey(sk) as Pubkey;
  let approval: () => Promise<unknown>;
  const signEvent = async ({ tags, ...template }: EventTemplate) => {
    await approval();
    return finalizeEvent({ ...template, tags: tags.map((tag) => [...tag]) }, sk);
  };
  const openOwnPool = () => openPool({ pubkey, isLocalKey: false, signer: { signEvent } });
  beforeEach(() => {
    approval = () => sleep(4_000);
    setActivePubkey(pubkey);
    onTestFinished(() => setActivePubkey(null));
    pool = openOwnPool();
    relay.script({ login: 'streams' });
  });

  test('what is for the account comes soon', async () => {
    const missed = wrap(GUESTBOOK, NOW - 60, [['p', pubkey]]);
    relay.add(missed);
    follow({ kinds: [1059], '#p': [pubkey] });
    start();
    await expect.poll(() => arrived, { timeout: 7_000 }).toContain(missed.id);
  });

  describe('messages of hidden groups come, although newer ones of other groups came before', () => {
    const filter = { kinds: [9], '#h': ['hidden', 'open'] };
    const write = (group: string, age: number) =>
      finalizeEvent({ kind: 9, content: '', tags: [['h', group]], created_at: NOW - age }, sk);
    const [missed, newer] = [write('hidden', 3_000), write('open', 5)];
    beforeEach(() => {
      const isHidden = ({ tags }: NostrEvent) => tags.some(([name, group]) => name === 'h' && group === 'hidden');
      (relay as MemoryRelay).rules = {
        information: {},
        refuseEvent: () => undefined,
        refuseRequest: () => undefined,
        mayRead: (event, logins) => logins.has(pubkey) || !isHidden(event),
        follow() {},
      };
      relay.add(missed, newer);
      advanceWireCursor(relay.url, [filter], LAST_VISIT);
      follow(filter);
    });

    test('in the same visit', async () => {
      start();
      await expect.poll(() => arrived).toContain(newer.id);
      await expect.poll(() => arrived).toContain(missed.id);
    });

    test('in a later visit, and the open groups are not read again before the login', async () => {
      approval = () => new Promise(() => {});
      for (let visit = 1; visit <= 2; visit++) {
        start();
        await expect.poll(() => requests().length).toBe(visit);
        await expect.poll(() => cursor(filter)).toBe(newer.created_at);
        stop();
        await pool.close();
        pool = openOwnPool();
      }
      expect(requests()[1]).toEqual(['REQ', expect.anything(), { ...filter, since: newer.created_at - 60 }]);
      approval = () => Promise.resolve();
      start();
      await expect.poll(() => arrived).toContain(missed.id);
    });
  });
});

describe('streams that a relay hides until their keys log in', () => {
  const [sk, refusedKey] = [generateSecretKey(), generateSecretKey()];
  const [channel, refused] = [getPublicKey(sk), getPublicKey(refusedKey)];
  const filter = { kinds: [1059], authors: [channel, refused] };
  const missed = [channel, refused].map((pubkey) => wrap(pubkey, NOW - 3_000));
  beforeEach(() => {
    relay.script({ login: 'streams' });
    advanceWireCursor(relay.url, [filter], LAST_VISIT);
    registerStreamAuthKeys([
      { pk: channel, sk },
      { pk: refused, sk: refusedKey },
    ]);
    relay.add(...missed);
    follow(filter);
  });

  test.each([
    [400, 0],
    [400, 800],
  ])('arrive if the relay sends AUTH after %i ms and answers after %i ms', async (asksAfterMs, answerMs) => {
    relay.script({ asksAfterMs, answerMs });
    start();
    await expect.poll(() => arrived.size, { timeout: 10_000 }).toBe(missed.length);
  });

  describe('arrive if the relay only asks after a reconnect, while the device is still busy', () => {
    const writers = [generateSecretKey(), generateSecretKey()] as const;
    const notes = { kinds: [1], authors: writers.map(getPublicKey) };
    const write = (writer: Uint8Array, created_at: number) =>
      finalizeEvent({ kind: 1, content: '', tags: [], created_at }, writer);
    beforeEach(() => {
      relay.script({ asksAfterMs: 60_000, maxEvents: 100 });
      advanceWireCursor(relay.url, [notes], LAST_VISIT);
      follow(filter, notes);
    });

    test('with a new message', async () => {
      start();
      await expect.poll(() => requests().length).toBe(1);
      await sleep(300);
      busyMs = 3_000;
      relay.add(write(writers[0], NOW));
      await expect.poll(() => arrived.size).toBe(1);
      relay.cut();
      relay.script({ asksAfterMs: 300 });
      await expect.poll(() => arrived.size, { timeout: 10_000 }).toBe(1 + missed.length);
    });

    test('with many old messages', async () => {
      const counts = [450, 120];
      const old = writers.flatMap((writer, at) =>
        Array.from({ length: counts[at]! }, (_, age) => write(writer, NOW - 100 - age)),
      );
      relay.add(...old);
      busyMs = 1_000;
      start();
      await expect.poll(() => arrived.size, { timeout: 10_000 }).toBeGreaterThan(400);
      relay.cut();
      relay.script({ asksAfterMs: 300 });
      await expect.poll(() => arrived.size, { timeout: 10_000 }).toBe(old.length + missed.length);
    });
  });

  test('arrive on the next visit if the relay refused their login', async () => {
    relay.script({ refuseLogins: ({ pubkey }) => (pubkey === refused ? 'error: busy' : undefined) });
    start();
    await expect.poll(() => cursor(filter)).toBe(NOW - 3_000);
    relay.add(wrap(channel, NOW - 1));
    await expect.poll(() => cursor(filter)).toBe(NOW - 1);
    expect(arrived).not.toContain(missed[1]!.id);
    stop();
    await pool.close();
    relay.script({ refuseLogins: undefined });
    pool = openPool();
    start();
    await expect.poll(() => arrived, { timeout: 10_000 }).toContain(missed[1]!.id);
  });
});
