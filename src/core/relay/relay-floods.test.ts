import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RelayLink, type RelaySocket } from './relay-link.ts';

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

/** A link that is always wanted, to a relay that accepts every connection. */
function openLink() {
  const frames: string[] = [];
  const openSocket = () => {
    const socket: RelaySocket = { send() {}, close() {}, onopen: null, onmessage: null, onclose: null, onerror: null };
    sockets.push(socket);
    queueMicrotask(() => Reflect.apply(socket.onopen ?? (() => {}), socket, []));
    return socket;
  };
  const link = new RelayLink(
    `wss://relay${++count}.example`,
    { onOpen() {}, onLost() {}, isWanted: () => true, onFrame: ([type]) => void frames.push(type) },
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
  ['large frames that are no events', () => JSON.stringify(['NOTICE', LONG]), 2],
  ['a new login challenge each time', (turn) => JSON.stringify(['AUTH', `${turn}`]), 21],
  ['binary data', () => new Blob(['{}']), 1],
])('a relay that sends %s is left alone for a minute, then for two', async (_, frameAt, limit) => {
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

test('a relay that sends long lists, repeats its challenge or is asked a lot stays connected', async () => {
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

test('no request opens a socket during the pause', async () => {
  const { link } = openLink();
  await vi.advanceTimersByTimeAsync(0);
  send(new Blob());
  link.connect();
  link.reconnect();
  await vi.advanceTimersByTimeAsync(MINUTE_MS / 2);
  expect(sockets).toHaveLength(1);
});
