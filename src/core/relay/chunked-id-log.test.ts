import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { KvStore } from '../contracts/store.ts';
import { ChunkedIdLog } from './chunked-id-log.ts';

const OPTIONS = { prefix: 'ids:', idChars: 2, chunkIds: 3, keepChunks: 2, flushMs: 1_000 };

let stored: Map<string, unknown>;
let kv: KvStore;

beforeEach(() => {
  vi.useFakeTimers();
  stored = new Map();
  kv = {
    get: async (key) => stored.get(key),
    set: async (key, value) => void stored.set(key, value),
    delete: async (key) => void stored.delete(key),
    list: async () => [...stored].map(([key, value]) => ({ key, value })),
  };
});
afterEach(() => {
  vi.useRealTimers();
});

test('ChunkedIdLog fills numbered chunks, drops the oldest, and loads the others after a reload', async () => {
  const log = new ChunkedIdLog(() => kv, OPTIONS);
  for (const id of ['aa', 'bb', 'too long', 'cc', 'dd']) log.add(id);
  expect(stored.size).toBe(0); // the stored ids haven't been read yet
  expect(await log.load()).toEqual([]);
  expect([...stored]).toEqual([
    ['ids:0000000000', 'aabbcc'],
    ['ids:0000000001', 'dd'],
  ]);
  for (const id of ['ee', 'ff', 'gg']) log.add(id);
  expect([...stored]).toEqual([['ids:0000000001', 'ddeeff']]);
  vi.advanceTimersByTime(1_000);
  expect(stored.get('ids:0000000002')).toBe('gg');

  const next = new ChunkedIdLog(() => kv, OPTIONS);
  expect(await next.load()).toEqual(['dd', 'ee', 'ff', 'gg']);
  next.add('hh');
  next.flush();
  expect(stored.get('ids:0000000003')).toBe('hh');
  await next.clear();
  expect(stored.size).toBe(0);
});

test('ChunkedIdLog loads nothing and does not throw if its store fails', async () => {
  const log = new ChunkedIdLog(() => {
    throw new Error('closed');
  }, OPTIONS);
  expect(await log.load()).toEqual([]);
  for (const id of ['aa', 'bb', 'cc']) log.add(id);
  await log.clear();
});
