import { expect, test } from 'vitest';
import { newestWatchState, nextRevision, watchPositionAt, type WatchState } from './watch-state.ts';

const state = (rev: number, change: object = {}) => ({
  payload: { queue: [], current: -1, playing: false, time: 0, at: 0, rev, ...change },
});
const LAST = Number.MAX_SAFE_INTEGER;
const LATE = 7_000_000;

test.each([
  ['the highest revision, wherever it is listed', [state(2), state(3, { time: 5 }), state(1)], 3, 5],
  ['the first of two at once', [state(1), state(2, { time: 5 }), state(2, { time: 6 })], 2, 5],
  ['none that leaves no room for the next', [state(1), state(LAST), state(2, { time: 5 })], 2, 5],
  ['where all have begun anew after such a one', [state(LAST), state(nextRevision(LAST), { time: 5 })], 1, 5],
  ['a long one whose beginning is gone', [state(LATE), state(LATE + 1, { time: 5 })], LATE + 1, 5],
  ['nothing where there is nothing', [{ payload: 'hello' }, { payload: null }], 0, 0],
])('%s counts', (_, updates, rev, time) => expect(newestWatchState(updates)).toMatchObject({ rev, time }));

test.each([
  { current: 1.5 },
  { at: undefined },
  { at: Infinity },
  { playing: 1 },
  { rate: '2' },
  { rev: 2.5 },
  { queue: [{ videoId: 'x' }] },
  { queue: [{ id: 'a' }, { id: 'a' }] },
])('a state with %j is none', (fault) => expect(newestWatchState([state(1), state(2, fault)]).rev).toBe(1));

test('what a newer build says of a video is kept, and what is no text is not', () => {
  const queue = [{ id: 'a', url: 7, chapter: 3 }];
  expect(newestWatchState([state(1, { queue })]).queue).toEqual([{ id: 'a', chapter: 3 }]);
});

test('a queue counts only while it can be changed and sent again', () => {
  // Each number takes 5 bytes here, but 22 when it is serialised again, because JSON writes out all digits of 1e20.
  const grown = JSON.parse(`[{"id":"a","x":[${Array.from({ length: 2_000 }, () => '1e20').join()}]}]`) as object;
  expect(newestWatchState([state(1), state(2, { queue: grown })]).rev).toBe(1);
});

test.each([
  ['playing', { playing: true, time: 10, at: 1_000 }, 1, 12],
  ['twice as fast', { playing: true, time: 10, at: 1_000 }, 2, 14],
  ['paused', { playing: false, time: 10, at: 1_000 }, 1, 10],
  ['by a clock that is ahead', { playing: true, time: 10, at: 9_000 }, 1, 10],
  ['where no player can go', { playing: true, time: 1.7e308, at: -1.7e308 }, 4, 2 ** 31 - 1],
  ['before the beginning', { playing: false, time: -5, at: 0 }, 1, 0],
])('two seconds later a video is at its place: %s', (_, change, rate, seconds) =>
  expect(watchPositionAt(state(1, change).payload as WatchState, 3_000, rate)).toBe(seconds),
);
