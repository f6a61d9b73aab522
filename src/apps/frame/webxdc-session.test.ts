import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { Listeners } from '#src/core/listeners.ts';
import type { ListedUpdate, MiniAppSync } from '../types.ts';
import { storedSerials } from './serials/stored-serials.ts';
import { createWebxdcSession } from './webxdc-session.ts';

const listOf = (ids: Iterable<string | number>): ListedUpdate[] =>
  Array.from(ids, (id) => ({ id: `${id}`, payload: id, info: '' }));

let apps = 0;

/** The same `appId` is the same app, in another tab or after a reload. */
function open(first: Iterable<string | number> = [], appId = `app ${++apps}`) {
  const data = new Listeners<[Uint8Array]>();
  const sent: unknown[] = [];
  const syncOf = (stateUpdates: readonly ListedUpdate[]): MiniAppSync => ({
    stateUpdates,
    sendState: (...update) => sent.push(update),
    onRealtime: (listener) => data.subscribe(listener),
    sendRealtime: (bytes) => sent.push(bytes.length),
  });
  const session = createWebxdcSession(syncOf(listOf(first)), storedSerials(appId));
  return {
    appId,
    data,
    sent,
    session,
    list: (ids: Iterable<string | number>) => session.follow(syncOf(listOf(ids))),
    /** Like an app that stores the updates it has received. */
    async remember(kept: unknown[], serial: number): Promise<{ last: number }> {
      const memory = { last: serial };
      await session.setUpdateListener((update) => {
        kept.push(update.payload);
        memory.last = update.serial;
      }, serial);
      return memory;
    },
  };
}

test('a listener receives each update once, also late ones and after the list was cut', async () => {
  const { list, session } = open('abc');
  const heard: unknown[] = [];
  await session.setUpdateListener(({ payload, serial, max_serial: max }) => heard.push([payload, serial, max]), 1);
  list('adbc');
  await session.getAllUpdates();
  list('dbce');
  expect(await session.getAllUpdates()).toContainEqual({ payload: 'b', serial: 2, max_serial: 5 });
  expect(heard).toEqual([
    ['b', 2, 3],
    ['c', 3, 3],
    ['d', 4, 4],
    ['e', 5, 5],
  ]);
});

test('a reopened app receives each update after its last serial exactly once', async () => {
  const range = (from: number, to: number) => Array.from({ length: to - from }, (_, at) => from + at);
  const kept: unknown[] = [];
  const first = open(range(0, 900));
  let memory = await first.remember(kept, 0);
  first.list([...range(0, 500), 'late', ...range(500, 950)]);
  await first.session.getAllUpdates();
  for (const [from, to] of [
    [100, 1_100],
    [600, 1_600],
  ] as const) {
    // On a slow device, an app can start before its updates are loaded.
    const next = open([], first.appId);
    memory = await next.remember(kept, memory.last);
    next.list(range(from, to));
    await next.session.getAllUpdates();
  }
  const tab = open(range(601, 1_601), first.appId);
  memory = await tab.remember(kept, memory.last);
  expect(kept).toEqual([...range(0, 900), 'late', ...range(900, 1_601)]);
  expect(memory.last).toBe(1_602);
});

test('a reopened app without a last serial receives all updates in the order of the list', async () => {
  const { appId, list, session } = open('ac');
  await session.setUpdateListener(() => {});
  list('abc');
  await session.getAllUpdates();
  const heard: unknown[] = [];
  const again = open('abc', appId);
  await again.session.setUpdateListener(({ payload, serial }) => heard.push([payload, serial]));
  expect(heard).toEqual([
    ['a', 1],
    ['b', 2],
    ['c', 3],
  ]);
});

test('sendUpdate omits info fields that are empty or not strings', () => {
  const { sent, session } = open();
  session.sendUpdate({ payload: 1, info: 'x', document: '', summary: 5 as unknown as string });
  expect(sent).toEqual([[1, { info: 'x' }]]);
});

test('only the realtime channel that was joined last sends and receives', () => {
  const { data, sent, session } = open();
  const [hearFirst, hearSecond] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const first = session.joinRealtimeChannel();
  first.setListener(hearFirst);
  const next = session.joinRealtimeChannel();
  next.setListener(hearSecond);
  data.notify(Uint8Array.of(1));
  first.send(new Uint8Array(1));
  next.send(new Uint8Array(128_000));
  expect(() => next.send(new Uint8Array(128_001))).toThrow('exceeds 128,000');
  expect([hearFirst.mock.calls.length, hearSecond.mock.calls.length, sent]).toEqual([0, 1, [128_000]]);
  first.leave();
  next.leave();
  expect(data.size).toBe(0);
});
