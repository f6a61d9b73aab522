import { expect, test } from 'vitest';
import type { ReadStateMap } from './read-state-context.ts';
import { furtherReadState, planReadStateSync, syncedReadState } from './plan-read-state-sync.ts';

const rooms = (count: number): ReadStateMap =>
  Object.fromEntries(Array.from({ length: count }, (_, at) => [`t2t:${String(at).padStart(64, '0')}`, 1_000 + at]));

test.each<[string, ReadStateMap, ReadStateMap, ReadStateMap, string]>([
  ['nothing if the full copy is up to date', { a: 5 }, { a: 5 }, {}, 'none'],
  ['nothing if the recent copy has the change', { a: 5, b: 6 }, { a: 5 }, { b: 6 }, 'none'],
  ['a recent copy for a read mark that is newer than both copies', { a: 5, b: 7 }, { a: 5 }, { b: 6 }, 'recent'],
  ['a new full copy after many changes', rooms(120), {}, {}, 'rollover'],
  // More than fits into a document. Missing rooms must not be sent again and again.
  ['nothing if only old rooms are missing', rooms(2_000), syncedReadState(rooms(2_000)), {}, 'none'],
])('planReadStateSync publishes %s', (_, local, full, recent, plan) =>
  expect(planReadStateSync(local, full, recent)).toBe(plan),
);

test('syncedReadState returns the most recently read rooms that fit into a document', () => {
  const synced = syncedReadState(rooms(2_000));
  const text = JSON.stringify({ readState: synced });
  expect(text.length).toBeGreaterThan(39_000);
  expect(text.length).toBeLessThan(40_960);
  expect(Math.min(...Object.values(synced))).toBe(3_000 - Object.keys(synced).length);
});

test('furtherReadState returns the rooms that syncedReadState leaves out, channels before threads', () => {
  const channels = Object.fromEntries(
    Array.from({ length: 300 }, (_, at) => [`t2:${String(at).padStart(64, '0')}`, at + 1]),
  );
  const further = furtherReadState({ ...rooms(2_000), ...channels });
  expect(further).toMatchObject(channels);
  expect(Object.keys(further).length).toBeGreaterThan(450);
  expect(JSON.stringify({ readState: further }).length).toBeLessThan(40_960);
  expect(furtherReadState(rooms(100))).toEqual({});
});
