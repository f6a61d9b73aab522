import { expect, test, vi } from 'vitest';
import { Listeners } from '#src/core/listeners.ts';
import type { MiniAppSync, WebxdcStateUpdate } from '../types.ts';
import { createWebxdcSession } from './webxdc-session.ts';

const [a, b, c, d, e] = ['a', 'b', 'c', 'd', 'e'].map((payload) => ({ payload, info: '' })) as [
  WebxdcStateUpdate,
  WebxdcStateUpdate,
  WebxdcStateUpdate,
  WebxdcStateUpdate,
  WebxdcStateUpdate,
];

function open(first: readonly WebxdcStateUpdate[]) {
  const data = new Listeners<[Uint8Array]>();
  const sent: unknown[] = [];
  const syncOf = (stateUpdates: readonly WebxdcStateUpdate[]): MiniAppSync => ({
    stateUpdates,
    sendState: (...update) => sent.push(update),
    onRealtime: (listener) => data.subscribe(listener),
    sendRealtime: (bytes) => sent.push(bytes.length),
  });
  const session = createWebxdcSession(syncOf(first));
  return { data, sent, session, list: (updates: readonly WebxdcStateUpdate[]) => session.follow(syncOf(updates)) };
}

test('a listener gets each update once, also late ones and those of a list that is cut', async () => {
  const { list, session } = open([a, b, c]);
  const heard: unknown[] = [];
  session.setUpdateListener(({ payload, serial, max_serial: max }) => heard.push([payload, serial, max]), 1);
  list([a, d, b, c]);
  list([d, b, c, e]);
  expect(heard).toEqual([
    ['b', 2, 3],
    ['c', 3, 3],
    ['d', 4, 4],
    ['e', 5, 5],
  ]);
  expect(await session.getAllUpdates()).toContainEqual({ payload: 'b', serial: 2, max_serial: 5 });
});

test('what an app says of an update travels when it is a text', () => {
  const { sent, session } = open([]);
  session.sendUpdate({ payload: 1, info: 'x', document: '', summary: 5 as unknown as string });
  expect(sent).toEqual([[1, { info: 'x' }]]);
});

test('only the channel that was joined last sends and hears', () => {
  const { data, sent, session } = open([]);
  const [hearFirst, hearSecond] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const first = session.joinRealtimeChannel();
  first.setListener(hearFirst);
  const next = session.joinRealtimeChannel();
  next.setListener(hearSecond);
  data.notify(Uint8Array.of(1));
  first.send(new Uint8Array(1));
  next.send(new Uint8Array(128_000));
  expect(() => next.send(new Uint8Array(128_001))).toThrow('exceeds 128,000');
  // Says that it is long, and is not.
  expect(() => next.send({ length: 2 ** 40 })).toThrow('exceeds 128,000');
  expect([hearFirst.mock.calls.length, hearSecond.mock.calls.length, sent]).toEqual([0, 1, [128_000]]);
  first.leave();
  next.leave();
  expect(data.size).toBe(0);
});
