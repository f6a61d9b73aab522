import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayMessage } from '#src/core/contracts/relay.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import type { OpenSocket } from './relay-link.ts';
import { onRelaySocketOpen, RoutedRelayPool } from './relay-pool.ts';
import { queryRelaySet } from './relay-set-query.ts';
import { introduceTo, isStrangeRelay, visitAsStranger } from './strange-relays.ts';
import { clearStreamAuthState, registerStreamAuthKeys, showStreams, streamAuthSettled } from './stream-auth.ts';

const openSocket = ((url) => new WebSocket(url)) as OpenSocket;
const secretKey = generateSecretKey();
const LOGIN_KIND = 22_242;
const NOW = Math.floor(Date.now() / 1000);

const sign = (event: Partial<EventTemplate> = {}, key = secretKey): NostrEvent =>
  finalizeEvent({ kind: 1, content: '', tags: [], created_at: NOW, ...event }, key);
const idsOf = (events: readonly NostrEvent[]): string[] => events.map(({ id }) => id);
const accountOf = (key: Uint8Array, signMs = 0) => ({
  pubkey: getPublicKey(key),
  isLocalKey: true,
  signer: {
    signEvent: async (template: EventTemplate) => {
      await new Promise((resolve) => setTimeout(resolve, signMs));
      return sign(template, key);
    },
  },
});

let relays: [TestRelay, TestRelay];
let pool: RoutedRelayPool;
let stopWatching = () => {};

const setupFor = (account?: ReturnType<typeof accountOf>) => {
  const urls = relays.map(({ url }) => url);
  const relaySets = { poolReadRelays: urls, preferredReadRelays: urls, poolWriteRelays: urls, poolSearchRelays: urls };
  return { relaySets, account };
};

beforeEach(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
  pool = new RoutedRelayPool(setupFor(accountOf(secretKey)), openSocket);
  stopWatching = pool.watch();
});
afterEach(async () => {
  stopWatching();
  clearStreamAuthState();
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

describe('with one faulty relay', () => {
  const [shared, first, second] = [0, 1, 2].map((age) => sign({ content: `${age}`, created_at: NOW - age }));
  beforeEach(() => {
    relays[0].add(shared!, first!);
    relays[1].add(shared!, second!);
  });

  test.each([
    ['good', {}, [shared, first, second]],
    ['down', { down: true }, [shared, second]],
    ['silent', { silent: true }, [shared, second]],
    ['closing requests', { closeRequests: 'error: busy' }, [shared, second]],
    ['cutting sockets', { cutAfter: 1 }, [shared, second]],
    ['sending junk', { junk: ['{', '["EVENT"]'] }, [shared, first, second]],
  ])('query returns the available events with one relay %s', async (_, script, expected) => {
    relays[0].script(script);
    expect(idsOf(await pool.query([{ kinds: [1] }]))).toEqual(idsOf(expected as NostrEvent[]));
  });

  test('query rejects if no relay answers', async () => {
    for (const relay of relays) relay.script({ down: true });
    await expect(pool.query([{ kinds: [1] }])).rejects.toThrow("can't be reached");
  });

  test('queryRelaySet reports which relays answered and which failed', async () => {
    relays[0].script({ closeRequests: 'error: busy' });
    const urls = relays.map(({ url }) => url);
    const result = await queryRelaySet(pool, urls, [{ kinds: [1] }]);
    expect(result).toMatchObject({ answered: [urls[1]], failed: [urls[0]] });
    expect(idsOf(result.events)).toEqual(idsOf([shared!, second!]));
  });

  test('a live request yields each event once, a single EOSE, and then new events', async () => {
    const reader = new AbortController();
    const received: RelayMessage[] = [];
    const late = sign({ content: 'late' });
    for await (const message of pool.req([{ kinds: [1] }], { signal: reader.signal })) {
      received.push(message);
      if (message[0] === 'EOSE') for (const relay of relays) relay.add(late);
      if (message[0] === 'EVENT' && message[2].id === late.id) reader.abort();
    }
    expect(received.map(([type]) => type)).toEqual(['EVENT', 'EVENT', 'EVENT', 'EOSE', 'EVENT']);
  });

  test('an event is published if one relay accepts it, and rejects if none does', async () => {
    relays[0].script({ refuseEvents: 'blocked: not you' });
    await pool.event(sign({ content: 'taken' }));
    relays[1].script({ refuseEvents: 'blocked: not you' });
    await expect(pool.event(sign({ content: 'refused' }))).rejects.toThrow('blocked: not you');
  });
});

test('pool.relay throws for an invalid relay address, and returns one client per relay', () => {
  expect(() => pool.relay('https://relay.example')).toThrow('Refusing to open non-relay URL: "https://relay.example"');
  expect(() => pool.relay('wss:///path')).toThrow(TypeError);
  expect(pool.relay('WSS://Relay.example/')).toBe(pool.relay('wss://relay.example'));
});

describe('encrypted streams', () => {
  const streamKey = generateSecretKey();
  const stream = getPublicKey(streamKey);
  const wrap = sign({ kind: 1059, content: 'sealed' }, streamKey);
  const request = [{ kinds: [1059], authors: [stream] }];
  beforeEach(() => {
    relays[0].script({ login: 'streams' });
    relays[0].add(wrap);
  });

  test('a request for a stream waits for the login of its key', async () => {
    registerStreamAuthKeys([{ pk: stream, sk: streamKey }]);
    expect(idsOf(await pool.relay(relays[0].url).query(request))).toEqual([wrap.id]);
  });

  test('a request for wraps sent to the account waits for the account’s login', async () => {
    const sent = sign({ kind: 1059, tags: [['p', getPublicKey(secretKey)]] }, generateSecretKey());
    relays[0].add(sent);
    const request = [{ kinds: [1059], '#p': [getPublicKey(secretKey)] }];
    expect(idsOf(await pool.relay(relays[0].url).query(request))).toEqual([sent.id]);
  });

  test('a request for group metadata is sent after the login', async () => {
    await pool.relay(relays[0].url).query([{ kinds: [39_000] }]);
    expect(relays[0].received.map(([type]) => type).slice(0, 2)).toEqual(['AUTH', 'REQ']);
  });

  test('a relay that does not answer logins is waited for only once', async () => {
    relays[0].script({ takesSilently: ({ kind }) => kind === LOGIN_KIND });
    const later = generateSecretKey();
    registerStreamAuthKeys([{ pk: stream, sk: streamKey }]);
    const relay = pool.relay(relays[0].url);
    expect(idsOf(await relay.query(request))).toEqual([wrap.id]);
    expect(streamAuthSettled(relays[0].url, [stream])).toBe(true);
    registerStreamAuthKeys([{ pk: getPublicKey(later), sk: later }]);
    await vi.waitFor(() => expect(streamAuthSettled(relays[0].url, [getPublicKey(later)])).toBe(true));
  });

  test('a relay that accepts only one login per socket is not waited for', async () => {
    relays[0].script({
      login: 'everyone',
      refuseLogins: ({ pubkey }) => (pubkey === stream ? 'auth-required: need reconnect' : undefined),
    });
    registerStreamAuthKeys([{ pk: stream, sk: streamKey }]);
    const relay = pool.relay(relays[0].url);
    expect(idsOf(await relay.query(request))).toEqual([wrap.id]);
    expect(streamAuthSettled(relays[0].url, [stream])).toBe(true);
  });

  test('a key that is registered later logs in on the open socket', async () => {
    const relay = pool.relay(relays[0].url);
    expect(await relay.query(request)).toEqual([]);
    registerStreamAuthKeys([{ pk: stream, sk: streamKey }]);
    expect(idsOf(await relay.query(request))).toEqual([wrap.id]);
  });

  test('the keys of visible streams log in before hundreds of others', async () => {
    const others = Array.from({ length: 200 }, () => generateSecretKey()).map((sk) => ({ pk: getPublicKey(sk), sk }));
    const relay = pool.relay(relays[0].url);
    expect(await relay.query(request)).toEqual([]);
    registerStreamAuthKeys([...others, { pk: stream, sk: streamKey }]);
    const hide = showStreams([stream]);
    expect(idsOf(await relay.query(request))).toEqual([wrap.id]);
    expect(loginsOf(relays[0]).length).toBeLessThan(5);
    await vi.waitFor(() => expect(loginsOf(relays[0]).length).toBeGreaterThan(200));
    hide();
  });

  test('a slow signer delays no request for a stream, and logs in when it is ready', async () => {
    pool.configure(setupFor(accountOf(secretKey, 1_500)));
    registerStreamAuthKeys([{ pk: stream, sk: streamKey }]);
    expect(idsOf(await pool.relay(relays[0].url).query(request))).toEqual([wrap.id]);
    expect(loginsOf(relays[0])).not.toContain(getPublicKey(secretKey));
    await vi.waitFor(() => expect(loginsOf(relays[0])).toContain(getPublicKey(secretKey)));
  });
});

const loginsOf = (relay: TestRelay): string[] =>
  relay.received.flatMap(([type, event]) => (type === 'AUTH' ? [(event as NostrEvent).pubkey] : []));

test('a relay that requires a login gets one from a temporary key until the user signs in', async () => {
  const [relay] = relays;
  relay.add(sign());
  relay.script({ login: 'everyone' });
  pool.configure(setupFor());
  const read = () => pool.relay(relay.url).query([{ kinds: [1] }]);
  expect(await read()).toHaveLength(1);
  await expect(pool.relay(relay.url).event(sign())).resolves.toBeUndefined();
  const [nobody, ...others] = loginsOf(relay);
  expect(others).toEqual([]);
  expect(nobody).not.toBe(getPublicKey(secretKey));

  pool.configure(setupFor(accountOf(secretKey)));
  expect(await read()).toHaveLength(1);
  expect(loginsOf(relay)).toEqual([nobody, getPublicKey(secretKey)]);
  await vi.waitFor(() => expect(relay.socketCount).toBe(1));
});

test('after an account switch, only the new account logs in on the new sockets', async () => {
  relays[0].script({ login: 'everyone' });
  await pool.relay(relays[0].url).query([{ kinds: [1] }]);
  const opened = new Promise((resolve) => onRelaySocketOpen(resolve));
  const otherKey = generateSecretKey();
  pool.configure(setupFor(accountOf(otherKey)));
  expect(await opened).toBe(relays[0].url);
  await vi.waitFor(() => expect(loginsOf(relays[0])).toEqual([getPublicKey(secretKey), getPublicKey(otherKey)]));
  await vi.waitFor(() => expect(relays[0].socketCount).toBe(1));
});

describe('a relay known only from a link', () => {
  const STRANGER = 'wss://stranger.example';
  const logins = () => relays[0].received.filter(([type]) => type === 'AUTH');
  beforeEach(async () => {
    await pool.close();
    const relaySets = { ...setupFor().relaySets, poolReadRelays: [relays[1].url] };
    const named = ((url) => new WebSocket(url.startsWith(STRANGER) ? relays[0].url : url)) as OpenSocket;
    pool = new RoutedRelayPool({ relaySets, account: accountOf(secretKey) }, named);
    registerStreamAuthKeys([{ pk: getPublicKey(secretKey), sk: secretKey }]);
  });

  test('gets no login with guest requests, only with ordinary ones', async () => {
    relays[0].add(sign());
    // The relay asks for a login and refuses events without one.
    relays[0].script({ login: 'streams' });
    const filter = { kinds: [1] };
    expect(await pool.asGuest.relay(STRANGER).query([filter])).toHaveLength(1);
    await pool.asGuest.relay(STRANGER).query([{ kinds: [1059], '#p': [getPublicKey(secretKey)] }]);
    expect(logins()).toEqual([]);
    await pool.relay(STRANGER).query([filter]);
    await vi.waitFor(() => expect(logins().length).toBeGreaterThan(0));
  });

  test.each(['ws://127.0.0.1:1', 'wss://router.lan', 'ws://[::1]:7777'])(
    'is refused at the private address %s, unless it is already in use',
    (url) => {
      expect(() => pool.asGuest.relay(url)).toThrow('private');
      pool.relay(url);
      expect(() => pool.asGuest.relay(url)).not.toThrow();
    },
  );

  test('may only send as much as guest requests justify, also after it has received a message', async () => {
    relays[0].add(sign({ content: 'x'.repeat(200_000) }));
    const filter = { kinds: [1], limit: 1 };
    const askAsGuest = async () => pool.asGuest.relay(STRANGER).query([filter]);
    await expect(askAsGuest()).rejects.toThrow('more than was requested');
    await pool.relay(STRANGER).event(sign({ kind: 20_001 }));
    await expect(askAsGuest()).rejects.toThrow('more than was requested');
    expect(await pool.relay(STRANGER).query([filter])).toHaveLength(1);
  });

  test('shows guests the member list of a large group', async () => {
    const members = Array.from({ length: 30_000 }, (_, at) => ['p', at.toString(16).padStart(64, '0')]);
    const list = sign({ kind: 39_002, tags: [['d', 'group'], ...members] });
    relays[0].add(list);
    const filter = { kinds: [39_000, 39_002], authors: [list.pubkey], '#d': ['group'] };
    expect(await pool.asGuest.relay(STRANGER).query([filter])).toMatchObject([{ id: list.id }]);
  });

  test('shares a few sockets with other such relays, and is disconnected when unused', async () => {
    relays[0].add(sign());
    let most = 0;
    const named = Array.from({ length: 245 }, (_, at) => `${STRANGER}/${at}`);
    const answers = await Promise.all(
      named.map(async (url) => {
        const found = await pool.asGuest.relay(url).query([{ kinds: [1] }]);
        most = Math.max(most, relays[0].socketCount);
        return found.length;
      }),
    );
    expect(answers).toEqual(named.map(() => 1));
    expect(most).toBeLessThan(20);

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const inUse = pool.relay(named[0]!);
    await Promise.all(named.slice(-12).map((url) => pool.asGuest.relay(url).query([{ kinds: [1] }])));
    await inUse.query([{ kinds: [1] }]);
    vi.advanceTimersByTime(15_000);
    vi.useRealTimers();
    await vi.waitFor(() => expect(pool.relays.size).toBeLessThan(12));
    expect([...pool.relays.values()]).toContain(inUse);
  });

  test('frees its socket when the pending requests are aborted', async () => {
    relays[0].script({ silent: true });
    const leaving = new AbortController();
    const ask = (at: number) =>
      pool.asGuest
        .relay(`${STRANGER}/${at}`)
        .query([{ kinds: [1] }], { signal: leaving.signal })
        .catch(() => 'left');
    const asked = Array.from({ length: 30 }, (_, at) => ask(at));
    await vi.waitFor(() => expect(relays[0].socketCount).toBe(12));
    leaving.abort();
    await Promise.all(asked);
    relays[0].script({ silent: false });
    expect(await pool.asGuest.relay(STRANGER).query([{ kinds: [1] }])).toEqual([]);
  });

  test('does not learn the user’s key from a visit to its page, until the user joins', async () => {
    const me = getPublicKey(secretKey);
    relays[0].add(sign());
    relays[0].script({ login: 'streams' });
    const leave = visitAsStranger(STRANGER);
    const relay = pool.relay(STRANGER);
    expect(await relay.query([{ kinds: [1] }, { kinds: [9000], '#p': [me] }])).toHaveLength(1);
    await relay.query([{ kinds: [0], authors: [me, 'a'.repeat(64)] }, { authors: [me] }]);
    await expect(relay.event(sign())).rejects.toThrow('Join this channel');
    await expect(pool.group([STRANGER]).event(sign())).rejects.toThrow('Join this channel');
    expect([logins(), JSON.stringify(relays[0].received).includes(me)]).toEqual([[], false]);

    introduceTo(STRANGER);
    await pool.relay(STRANGER).query([{ kinds: [1] }]);
    await vi.waitFor(() => expect(logins().length).toBeGreaterThan(0));
    leave();
  });

  test('is still visited as a stranger if the user returns to its page within a minute', () => {
    const url = `${STRANGER}/again`;
    vi.useFakeTimers();
    visitAsStranger(url)();
    vi.advanceTimersByTime(30_000);
    const leave = visitAsStranger(url);
    vi.advanceTimersByTime(60_000);
    expect(isStrangeRelay(url)).toBe(true);
    leave();
    vi.advanceTimersByTime(60_000);
    expect(isStrangeRelay(url)).toBe(false);
    vi.useRealTimers();
  });

  test('may have a private address if the account has chosen it', async () => {
    expect(await pool.asGuest.relay(relays[1].url).query([{ kinds: [1] }])).toEqual([]);
  });
});
