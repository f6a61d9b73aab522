import { expect, test } from 'vitest';
import { newestWatchState, nextRevision, watchPositionAt, type WatchState } from './watch-state.ts';

const state = (rev: number, change: object = {}) => ({
  payload: { queue: [], current: -1, playing: false, time: 0, at: 0, rev, ...change },
});
const LAST = Number.MAX_SAFE_INTEGER;
const LATE = 7_000_000;

test.each([
  ['the highest revision, regardless of its position', [state(2), state(3, { time: 5 }), state(1)], 3, 5],
  ['the first of two updates with the same revision', [state(1), state(2, { time: 5 }), state(2, { time: 6 })], 2, 5],
  ['no revision that is too high to have a next one', [state(1), state(LAST), state(2, { time: 5 })], 2, 5],
  ['the restarted revision after one that was too high', [state(LAST), state(nextRevision(LAST), { time: 5 })], 1, 5],
  ['a high revision although the earlier ones are missing', [state(LATE), state(LATE + 1, { time: 5 })], LATE + 1, 5],
  ['the empty state if no update is valid', [{ payload: 'hello' }, { payload: null }], 0, 0],
])('newestWatchState returns %s', (_, updates, rev, time) =>
  expect(newestWatchState(updates)).toMatchObject({ rev, time }),
);

test.each([
  { current: 1.5 },
  { at: undefined },
  { at: Infinity },
  { playing: 1 },
  { rate: '2' },
  { rev: 2.5 },
  { queue: [{ videoId: 'x' }] },
  { queue: [{ id: 'a' }, { id: 'a' }] },
])('newestWatchState ignores a state with %j', (fault) =>
  expect(newestWatchState([state(1), state(2, fault)]).rev).toBe(1),
);

test('newestWatchState keeps unknown fields of a video, and removes a URL that is not a string', () => {
  const queue = [{ id: 'a', url: 7, chapter: 3 }];
  expect(newestWatchState([state(1, { queue })]).queue).toEqual([{ id: 'a', chapter: 3 }]);
});

test('newestWatchState ignores a queue that would be too long when serialised again', () => {
  // Each number takes 5 bytes here, but 22 when it is serialised again, because JSON writes out all digits of 1e20.
  const grown = JSON.parse(`[{"id":"a","x":[${Array.from({ length: 2_000 }, () => '1e20').join()}]}]`) as object;
  expect(newestWatchState([state(1), state(2, { queue: grown })]).rev).toBe(1);
});

test.each([
  ['playing', { playing: true, time: 10, at: 1_000 }, 1, 12],
  ['playing at double speed', { playing: true, time: 10, at: 1_000 }, 2, 14],
  ['paused', { playing: false, time: 10, at: 1_000 }, 1, 10],
  ['playing since a time in the future', { playing: true, time: 10, at: 9_000 }, 1, 10],
  ['beyond the highest possible position', { playing: true, time: 1.7e308, at: -1.7e308 }, 4, 2 ** 31 - 1],
  ['paused before the beginning', { playing: false, time: -5, at: 0 }, 1, 0],
])('watchPositionAt returns the position after two seconds: %s', (_, change, rate, seconds) =>
  expect(watchPositionAt(state(1, change).payload as WatchState, 3_000, rate)).toBe(seconds),
);
