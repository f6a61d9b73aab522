import { getEventHash } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isRelayCoolingDown } from './relay-cooldown.ts';
import { RelayConnection } from './relay-connection.ts';
import { RelayLink, type OpenSocket, type RelaySocket } from './relay-link.ts';

const MINUTE_MS = 60_000;
const LONG = 'x'.repeat(3_000_000);
const event = (content: string): string =>
  JSON.stringify([
    'EVENT',
    '1',
    { id: 'a'.repeat(64), pubkey: 'b'.repeat(64), created_at: 1, kind: 1, tags: [], content, sig: '' },
  ]);

let sockets: RelaySocket[];
let count = 0;
beforeEach(() => {
  vi.useFakeTimers();
  sockets = [];
});
afterEach(() => {
  vi.useRealTimers();
});

/** The relay accepts every connection. */
const openSocket: OpenSocket = () => {
  const socket: RelaySocket = { send() {}, close() {}, onopen: null, onmessage: null, onclose: null, onerror: null };
  sockets.push(socket);
  queueMicrotask(() => Reflect.apply(socket.onopen ?? (() => {}), socket, []));
  return socket;
};

const yes = () => true;
const no = () => false;
/** A link that is always wanted. */
function openLink() {
  const frames: string[] = [];
  const link = new RelayLink(
    `wss://relay${++count}.example`,
    { onOpen() {}, onLost() {}, expects: yes, isWanted: yes, onFrame: ([type]) => void frames.push(type) },
    openSocket,
  );
  link.connect();
  return { frames, link };
}
const send = (data: unknown): void => {
  const socket = sockets.at(-1)!;
  Reflect.apply(socket.onmessage ?? (() => {}), socket, [{ data }]);
};

test.each<[string, (turn: number) => unknown, number]>([
  ['large frames other than events', () => JSON.stringify(['NOTICE', LONG]), 2],
  ['many different login challenges', (turn) => JSON.stringify(['AUTH', `${turn}`]), 22],
  ['long events without an id', () => event(LONG).replace('"id"', '"name"'), 2],
  ['binary data', () => new Blob(['{}']), 1],
])('a relay that sends %s is disconnected for one minute, then for two', async (_, frameAt, limit) => {
  openLink();
  for (const pauseMs of [MINUTE_MS, 2 * MINUTE_MS]) {
    await vi.advanceTimersByTimeAsync(0);
    const before = sockets.length;
    for (let turn = 0; turn < limit - 1; turn++) send(frameAt(turn));
    await vi.advanceTimersByTimeAsync(1_000);
    expect(sockets.length).toBe(before);
    send(frameAt(limit));
    await vi.advanceTimersByTimeAsync(pauseMs - 1);
    expect(sockets.length).toBe(before);
    await vi.advanceTimersByTimeAsync(pauseMs / 2 + 1);
    expect(sockets.length).toBe(before + 1);
  }
});

test('a relay with large events, repeated challenges or 15 new ones a minute stays connected', async () => {
  const { frames } = openLink();
  await vi.advanceTimersByTimeAsync(0);
  for (let turn = 0; turn < 30; turn++) {
    send(event(LONG));
    send(JSON.stringify(['AUTH', 'same']));
    send(JSON.stringify(['EOSE', '1']));
  }
  // Too long to be read, but the relay may only pass on what a member has stored there.
  send(event(LONG.repeat(3)));
  for (let minute = 0; minute < 5; minute++) {
    for (let turn = 0; turn < 15; turn++) send(JSON.stringify(['AUTH', `${minute} ${turn}`]));
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
  }
  expect(sockets).toHaveLength(1);
  expect(frames.filter((type) => type === 'EVENT')).toHaveLength(30);
});

test('connect and reconnect open no socket while a flooding relay is paused', async () => {
  const { link } = openLink();
  await vi.advanceTimersByTimeAsync(0);
  send(new Blob());
  link.connect();
  link.reconnect();
  await vi.advanceTimersByTimeAsync(MINUTE_MS / 2);
  expect(sockets).toHaveLength(1);
  expect(isRelayCoolingDown(`wss://relay${count}.example`)).toBe(true);
  await vi.advanceTimersByTimeAsync(MINUTE_MS / 2);
  expect(isRelayCoolingDown(`wss://relay${count}.example`)).toBe(false);
});

const AUTHOR = 'b'.repeat(64);
const notes = (kind: number, length = 50, content = LONG.slice(0, 100_000)) =>
  Array.from({ length }, (_, at) => {
    const rumor = { pubkey: AUTHOR, created_at: at, kind, tags: [], content };
    return { ...rumor, id: getEventHash(rumor), sig: '' };
  });

test.each([
  ['forged events', true, '1', notes(1).map((note) => ({ ...note, created_at: 1_000 }))],
  ['events that were not requested', true, '1', notes(2)],
  ['events for an unknown request', true, '7', notes(1)],
  ['requested events', false, '1', notes(1)],
  ['events for a request that was just aborted', false, '1', notes(1, 9, LONG), 'leave'],
  ['events for a limited request that was just aborted', false, '1', notes(1), 'leave', {}, yes],
  ['a flood for a limited request that was just aborted', true, '1', notes(1, 9, LONG), 'leave', {}, yes],
  ['more than the request allows', false, '1', notes(1), 'stay', {}, no],
  ['a linked event that is too long', false, '1', notes(1, 1, LONG + LONG), 'stay', {}, no],
  [
    'long events until no more are accepted',
    true,
    '1',
    notes(1, 2, LONG + LONG),
    'stay',
    {},
    vi.fn<() => boolean>(no).mockReturnValueOnce(true),
  ],
  ['what is older than requested', false, '1', notes(1), 'stay', { since: 1_000 }],
  ['much before its socket is lost', false, '1', notes(1), 'cut'],
] as const)('a relay that sends %s is disconnected: %s', async (...row) => {
  const [, isLeftAlone, name, events, then, bounds, accepts] = row;
  const connection = new RelayConnection(`wss://relay${++count}.example`, { openSocket, skipVerify: () => true });
  const reader = new AbortController();
  const asked = connection.query([{ kinds: [1], ...bounds }], { signal: reader.signal, accepts }).catch(() => {});
  await vi.advanceTimersByTimeAsync(100);
  if (then === 'leave') reader.abort();
  for (const note of events) send(JSON.stringify(['EVENT', name, note]));
  if (then === 'cut') connection.reconnect();
  const { length } = sockets;
  await vi.advanceTimersByTimeAsync(1_000);
  // Only a relay that is left alone isn't connected to again.
  connection.reconnect();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(sockets).toHaveLength(isLeftAlone ? length : length + 1);
  reader.abort();
  await asked;
  await connection.close();
});
