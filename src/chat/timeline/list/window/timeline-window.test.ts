import { expect, test } from 'vitest';
import type { TimelineEntry } from '../../entries/types.ts';
import { beginWindowAt, extendWindow, locateWindow, windowAround } from './timeline-window.ts';
import {
  advanceWindowRows,
  countWindowRows,
  retreatWindowRows,
  tailStartIndex,
  type TimelineList,
} from './window-rows.ts';

/** Each letter becomes an entry; "q" is a quarantined one. */
function listOf(letters: string): TimelineList {
  const entries = letters.split('').map((letter, index): TimelineEntry => ({
    type: 'chat',
    id: `e${index}`,
    createdAt: index,
    message: { id: `${letter}${index}`, pubkey: 'p', created_at: index, kind: 9, tags: [], content: '' },
  }));
  return {
    entries,
    quarantinedIds: new Set(
      letters
        .split('')
        .map((letter, index) => `${letter}${index}`)
        .filter(isQ),
    ),
  };
}
const isQ = (id: string) => id.startsWith('q');

const MIXED = listOf('aqqqbqqc'); // rows: a, qqq, b, qq, c

test('a run of quarantined messages counts as one row', () => {
  expect(countWindowRows(MIXED, 0, 8)).toBe(5);
  expect(countWindowRows(MIXED, 2, 5)).toBe(2); // the window begins within the run
  expect([0, 1, 2, 3, 4, 5].map((rows) => advanceWindowRows(MIXED, 0, rows))).toEqual([0, 1, 4, 5, 7, 8]);
  expect([0, 1, 2, 3, 4, 5].map((rows) => tailStartIndex(MIXED, rows))).toEqual([8, 7, 5, 4, 1, 0]);
  expect([1, 2, 3, 9].map((rows) => retreatWindowRows(MIXED, 8, rows))).toEqual([7, 6, 4, 0]);
  expect(retreatWindowRows(MIXED, 6, 1)).toBe(4); // the rest of a run that was cut counts as no further row
});

const LONG = listOf('a'.repeat(1000));

test.each([
  ['the newest rows if there are no edges', {}, { start: 970, end: 1000, isLost: false }],
  ['all rows from its first edge on', { firstId: 'e500' }, { start: 500, end: 1000, isLost: false }],
  ['the rows between its edges', { firstId: 'e500', lastId: 'e599' }, { start: 500, end: 600, isLost: false }],
  ['the newest rows if its first edge is gone', { firstId: 'gone' }, { start: 970, end: 1000, isLost: true }],
  ['240 rows if its last edge is gone', { firstId: 'e500', lastId: 'gone' }, { start: 500, end: 740, isLost: false }],
])('locateWindow returns %s', (_, edges, expected) => expect(locateWindow(LONG, edges, 30)).toEqual(expected));

test('beginWindowAt cuts the end of a window over 304 rows, unless mayCutEnd is false', () => {
  const current = { end: 900, edges: { lastId: 'e899' }, mayCutEnd: true };
  expect(beginWindowAt(LONG, 596, current)).toEqual({ firstId: 'e596', lastId: 'e899' }); // 304 rows
  expect(beginWindowAt(LONG, 595, current)).toEqual({ firstId: 'e595', lastId: 'e834' });
  expect(beginWindowAt(LONG, 595, { ...current, mayCutEnd: false })).toEqual({ firstId: 'e595', lastId: 'e899' });
  expect(beginWindowAt(LONG, 1000, current)).toBeUndefined();
});

test('extendWindow cuts the start of a long window, and leaves the end of the list open', () => {
  const window = (start: number, end: number) => ({ start, end, isLost: false });
  const edges = { firstId: 'first' };
  expect(extendWindow(LONG, window(300, 500), edges)).toEqual({ edges: { ...edges, lastId: 'e515' }, isCut: false });
  expect(extendWindow(LONG, window(200, 500), edges)).toEqual({
    edges: { firstId: 'e276', lastId: 'e515' },
    isCut: true,
  });
  expect(extendWindow(LONG, window(900, 990), edges)).toEqual({ edges: { ...edges, lastId: undefined }, isCut: false });
});

test('windowAround includes 15 rows above its target', () => {
  expect(windowAround(LONG, 500)).toEqual({ firstId: 'e485', lastId: 'e724' });
  expect(windowAround(LONG, 5)).toEqual({ firstId: 'e0', lastId: 'e239' });
  expect(windowAround(LONG, 990)).toEqual({ firstId: 'e975', lastId: undefined });
});
