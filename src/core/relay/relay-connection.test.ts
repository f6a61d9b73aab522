import { finalizeEvent, generateSecretKey, getEventHash, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { RelayConnection, type RelayConnectionOptions } from './relay-connection.ts';
import type { OpenSocket, RelaySocket } from './relay-link.ts';
import { streamAuthTemplate } from './stream-auth.ts';

const openSocket = ((url) => new WebSocket(url)) as OpenSocket;
const secretKey = generateSecretKey();
const pubkey = getPublicKey(secretKey);
const NOW = Math.floor(Date.now() / 1000);

const sign = (event: Partial<EventTemplate> = {}): NostrEvent =>
  finalizeEvent({ kind: 1, content: '', tags: [], created_at: NOW, ...event }, secretKey);
const signMany = (count: number): NostrEvent[] =>
  Array.from({ length: count }, (_, i) => sign({ created_at: NOW - i, content: `${i}` }));
const idsOf = (events: readonly NostrEvent[]): string[] => events.map(({ id }) => id);

let relay: TestRelay;
const connections: RelayConnection[] = [];

beforeEach(async () => {
  relay = await startTestRelay();
});
afterEach(async () => {
  await Promise.all(connections.splice(0).map((connection) => connection.close()));
  await relay.close();
});

function connect(options: RelayConnectionOptions = {}): RelayConnection {
  const connection = new RelayConnection(relay.url, { openSocket, ...options });
  connections.push(connection);
  return connection;
}

/** Logs in with the account's key, after the time that a user or a remote signer may take. */
function connectWithLogin(signMs = 0): RelayConnection {
  const connection = connect({
    answerChallenge: async (challenge) => {
      await new Promise((resolve) => setTimeout(resolve, signMs));
      connection.logIn(sign(streamAuthTemplate(challenge, relay.url, NOW)));
    },
  });
  return connection;
}

test('a request that the relay cuts off continues until all events have arrived, each once', async () => {
  const events = Array.from({ length: 500 }, (_, i) => {
    const rumor = { kind: 1, content: `${i}`, tags: [], created_at: NOW - i, pubkey };
    return { ...rumor, id: getEventHash(rumor), sig: '' };
  });
  relay.add(...events);
  relay.script({ cutAfter: 200 });
  const received: string[] = [];
  for await (const message of connect({ skipVerify: () => true }).req([{ kinds: [1] }])) {
    if (message[0] === 'EOSE') break;
    if (message[0] === 'EVENT') received.push(message[2].id);
    if (received.length === 200) relay.script();
  }
  expect(received).toEqual(idsOf(events));
}, 15_000);

test('a request times out after silence, but not while events keep arriving', async () => {
  relay.script({ silent: true });
  const events = signMany(8);
  const connection = connect();
  const ask = () => connection.queryStrict([{ kinds: [1] }], { silentMs: 300 });
  const send = (type: string, ...rest: readonly unknown[]) => {
    const [, id] = relay.received.findLast(([name]) => name === 'REQ')!;
    relay.sendRaw(JSON.stringify([type, id, ...rest]));
  };
  const answer = ask();
  await vi.waitFor(() => expect(relay.received).not.toHaveLength(0));
  for (const event of events) {
    await new Promise((resolve) => setTimeout(resolve, 100));
    send('EVENT', event);
  }
  send('EOSE');
  expect(idsOf(await answer)).toEqual(idsOf(events));
  await expect(ask()).rejects.toThrow('did not answer in time');
});

test('the time before its turn does not count towards the timeout of a request', async () => {
  const event = sign();
  relay.add(event);
  const connection = connect();
  const answer = connection.queryStrict([{ kinds: [1] }], { turn: 'later', timeoutMs: 500 });
  await new Promise((resolve) => setTimeout(resolve, 700));
  await connection.query([{ kinds: [2] }], { turn: 'first' });
  expect(idsOf(await answer)).toEqual([event.id]);
});

test('queryStrict rejects if the relay cuts off every answer', async () => {
  relay.add(...signMany(3));
  relay.script({ cutAfter: 2 });
  await expect(connect().queryStrict([{ kinds: [1] }])).rejects.toThrow('cut off its answer');
}, 15_000);

test('invalid events and frames are dropped, and the valid events still arrive', async () => {
  const good = signMany(3);
  const long = sign({ content: 'x'.repeat(1_000_000), created_at: NOW - 10 });
  const forged = { ...sign({ content: 'forged' }), sig: good[0]!.sig };
  const altered = { ...sign({ content: 'before' }), content: 'after' };
  relay.add(...good, long, forged, altered);
  relay.script({
    junk: [
      'no JSON',
      '[]',
      '["EVENT","$ID",{"id":"1"}]',
      `["EVENT","$ID",${JSON.stringify({ ...good[0], tags: [['e', 1]] })}]`,
      `["EVENT","$ID",${JSON.stringify(sign({ kind: 0, content: '{"name":"never asked for"}' }))}]`,
      '["EOSE","another request"]',
    ],
  });
  expect(idsOf(await connect().query([{ kinds: [1] }]))).toEqual(idsOf([...good, long]));
});

describe('queries and events reject', () => {
  const query = [{ kinds: [1] }];

  test('if the relay is down', async () => {
    relay.script({ down: true });
    await expect(connect().query(query)).rejects.toThrow("can't be reached");
    await expect(connect().event(sign())).rejects.toThrow("can't be reached");
  });

  test('if the relay is silent until the caller’s signal aborts', async () => {
    relay.script({ silent: true });
    const signal = AbortSignal.timeout(50);
    await expect(connect().query(query, { signal })).rejects.toThrow('timeout');
    await expect(connect().event(sign(), { signal: AbortSignal.timeout(50) })).rejects.toThrow('timeout');
  });

  test('if the relay refuses them', async () => {
    relay.script({ closeRequests: 'restricted: members only', refuseEvents: 'blocked: not you' });
    await expect(connect().query(query)).rejects.toMatchObject({ name: 'RelaySubscriptionClosedError' });
    await expect(connect().event(sign())).rejects.toThrow('blocked: not you');
  });
});

test('an event that the relay refuses as a duplicate counts as accepted', async () => {
  relay.script({ refuseEvents: 'duplicate: seen' });
  await expect(connect().event(sign())).resolves.toBeUndefined();
});

describe('a relay that requires a login', () => {
  beforeEach(() => relay.script({ login: 'everyone' }));

  test('gets refused requests and events again after the login, even with a slow signer', async () => {
    const stored = sign({ content: 'stored' });
    relay.add(stored);
    const connection = connectWithLogin(100);
    const published = sign({ content: 'published' });
    const [found] = await Promise.all([connection.query([{ ids: [stored.id] }]), connection.event(published)]);
    expect(idsOf(found)).toEqual([stored.id]);
    expect(idsOf(relay.events)).toContain(published.id);
    expect(relay.received.filter(([type]) => type === 'REQ')).toHaveLength(2);
  });

  test('gets refused requests and events again if it does not answer the login', async () => {
    relay.script({ takesSilently: ({ kind }) => kind === 22_242 });
    const stored = sign({ content: 'stored' });
    relay.add(stored);
    const connection = connectWithLogin();
    const [found] = await Promise.all([connection.query([{ ids: [stored.id] }]), connection.event(sign())]);
    expect(idsOf(found)).toEqual([stored.id]);
  });

  test('fails requests and events if it refuses the login', async () => {
    relay.script({ refuseLogins: 'restricted: not you' });
    const connection = connectWithLogin();
    await expect(connection.query([{ kinds: [1] }])).rejects.toMatchObject({ name: 'RelaySubscriptionClosedError' });
    await expect(connection.event(sign())).rejects.toThrow('auth-required: log in first');
  });

  test('gets no second attempt from a client without an account', async () => {
    await expect(connect().event(sign())).rejects.toThrow('auth-required: log in first');
  });
});

test('an event or request that is too large for the relay rejects, and others succeed', async () => {
  relay.script({ maxChars: 600 });
  const connection = connect();
  const small = connection.event(sign({ content: 'small' }));
  const stored = connection.query([{ kinds: [1] }]);
  await expect(connection.event(sign({ content: 'x'.repeat(600) }))).rejects.toThrow('payload reached size limit.');
  await small;
  await stored;
  const authors = Array.from({ length: 10 }, () => getPublicKey(generateSecretKey()));
  await expect(connection.query([{ authors }])).rejects.toMatchObject({ name: 'RelaySubscriptionClosedError' });
});

test('an ephemeral event resolves without an answer from the relay', async () => {
  relay.script({ takesSilently: () => true });
  await expect(connect().event(sign({ kind: 21_059 }))).resolves.toBeUndefined();
});

test('after a lost socket, a live request continues and an unanswered event is sent again', async () => {
  const connection = connect();
  const messages = connection.req([{ authors: [pubkey] }]);
  expect((await messages.next()).value).toEqual(['EOSE', expect.any(String)]);
  relay.script({ silent: true });
  const event = sign({ content: 'sent twice' });
  const published = connection.event(event);
  await vi.waitFor(() => expect(relay.received.some(([type]) => type === 'EVENT')).toBe(true));
  relay.script();
  relay.cut();
  await published;
  expect((await messages.next()).value).toMatchObject(['EVENT', expect.any(String), { id: event.id }]);
});

test('a live request that the relay ignores after a reconnect is sent again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const messages = connect().req([{ authors: [pubkey] }]);
  expect((await messages.next()).value).toEqual(['EOSE', expect.any(String)]);
  relay.script({ holdRequests: () => new Promise(() => {}) });
  relay.cut();
  const hasRequests = (count: number) => async () => {
    await vi.advanceTimersByTimeAsync(1_000);
    expect(relay.received.filter(([type]) => type === 'REQ')).toHaveLength(count);
  };
  await vi.waitFor(hasRequests(2));
  relay.script();
  await vi.waitFor(hasRequests(3));
  const event = sign();
  relay.add(event);
  expect((await messages.next()).value).toEqual(['EOSE', expect.any(String)]);
  expect((await messages.next()).value).toMatchObject(['EVENT', expect.any(String), { id: event.id }]);
});

test.each([
  ['is replaced while an event waits for its answer', 'event', 8_000, [2, 2]],
  ['is replaced after an ephemeral event', 'passing event', 8_000, [2, 2]],
  ['is replaced when a query is aborted after 8 seconds', 'query', 8_000, [1, 2]],
  ['is kept when the caller aborts after only 5 seconds', 'event', 5_000, [1, 1]],
] as const)('an unresponsive socket %s', async (_, ask, timeoutMs, socketCounts) => {
  vi.useFakeTimers();
  const sockets: RelaySocket[] = [];
  const connection = connect({
    openSocket: () => {
      const socket: RelaySocket = {
        send() {},
        close() {},
        onopen: null,
        onmessage: null,
        onclose: null,
        onerror: null,
      };
      sockets.push(socket);
      queueMicrotask(() => Reflect.apply(socket.onopen ?? (() => {}), socket, []));
      return socket;
    },
  });
  connection.wake();
  await vi.advanceTimersByTimeAsync(0);
  const caller = new AbortController();
  const options = { signal: caller.signal };
  const event = sign({ kind: ask === 'event' ? 1 : 21_059 });
  const asked = ask === 'query' ? connection.query([{ kinds: [1] }], options) : connection.event(event, options);
  const ended = asked.catch(() => {});
  await vi.advanceTimersByTimeAsync(timeoutMs);
  const countBefore = sockets.length;
  caller.abort();
  await ended;
  expect([countBefore, sockets.length]).toEqual(socketCounts);
  vi.useRealTimers();
});

test('aborted queries do not delay later ones', async () => {
  relay.script({ delayMs: 300 });
  const connection = connect();
  for (let kind = 1; kind <= 12; kind++) {
    const asked = connection.query([{ kinds: [kind] }], { signal: AbortSignal.timeout(100) });
    await asked.catch(() => {});
  }
  await expect(connection.query([{ kinds: [1] }], { signal: AbortSignal.timeout(2_000) })).resolves.toEqual([]);
});

test('an aborted request is closed on the relay', async () => {
  const connection = connect();
  const reader = new AbortController();
  for await (const message of connection.req([{ kinds: [1] }], { signal: reader.signal })) {
    if (message[0] === 'EOSE') reader.abort();
  }
  await vi.waitFor(() => expect(relay.received.map(([type]) => type)).toEqual(['REQ', 'CLOSE']));
});

test('queryStrict rejects if the relay refuses every attempt because of its rate limit', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  relay.script({ closeRequests: 'rate-limited: slow down' });
  let failure: unknown;
  connect()
    .queryStrict([{ kinds: [1] }], { timeoutMs: 8_000 })
    .catch((error: unknown) => (failure = error));
  let seconds = 0;
  const passSecond = async () => {
    seconds++;
    await vi.advanceTimersByTimeAsync(1_000);
    return failure !== undefined || seconds > 300;
  };
  await expect.poll(passSecond, { timeout: 10_000, interval: 5 }).toBe(true);
  expect(seconds).toBeLessThan(120);
});
