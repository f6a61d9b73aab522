import { expect, test } from 'vitest';
import { isWholeSince, type ScopeCursor, type ScopeCursorPatch } from './scope-cursor.ts';
import { joinScopeCursors, mergeScopeCursor, withHole } from './merge-scope-cursors.ts';

const cursor = (newest: number, oldest: number, more: Partial<ScopeCursor> = {}): ScopeCursor => ({
  streams: 's',
  newest,
  oldest,
  exhausted: false,
  ...more,
});

test.each<[string, ScopeCursor, ScopeCursorPatch, ScopeCursor]>([
  ['covers more with every step', cursor(50, 20), { newest: 60, oldest: 30 }, cursor(60, 20)],
  ['ignores a reader of other streams', cursor(50, 20), { streams: 'old', oldest: 5 }, cursor(50, 20)],
  ['covers nothing without a top', cursor(0, 0), { oldest: 20, exhausted: true }, cursor(0, 0)],
  [
    'keeps a gap',
    cursor(50, 20),
    { bridge: { top: 90, until: 70 } },
    cursor(50, 20, { bridge: { top: 90, until: 70 } }),
  ],
  [
    'until it is closed',
    cursor(50, 20, { bridge: { top: 90, until: 70 } }),
    { newest: 90, bridge: null },
    cursor(90, 20),
  ],
  ['or read by somebody else', cursor(50, 20, { bridge: { top: 90, until: 70 } }), { newest: 75 }, cursor(75, 20)],
])('a cursor %s', (_, stored, patch, merged) => {
  expect(mergeScopeCursor(stored, patch)).toEqual(merged);
});

test.each<[string, ScopeCursor, ScopeCursor]>([
  ['leaves a gap below what has come since', cursor(50, 20), cursor(50, 20, { bridge: { top: 9_400, until: 71 } })],
  ['that was read in another way is none', cursor(70, 20), cursor(70, 20)],
  [
    'above a gap makes it larger',
    cursor(50, 20, { bridge: { top: 65, until: 60 } }),
    cursor(50, 20, { bridge: { top: 9_400, until: 71 } }),
  ],
  [
    'can come again while it is being closed',
    cursor(50, 20, { bridge: { top: 9_400, until: 60 } }),
    cursor(50, 20, { bridge: { top: 9_400, until: 60 } }),
  ],
])('a hole %s', (_, stored, expected) => expect(withHole(stored, 70, 10_000)).toEqual(expected));

test.each<[string, ScopeCursorPatch, boolean]>([
  ['that was read further down', { newest: 90, oldest: 10 }, true],
  ['that was read to its beginning', { newest: 90, oldest: 60, exhausted: true }, true],
  ['that was not read that far', { newest: 90, oldest: 60 }, false],
  ['with a gap above', { newest: 90, oldest: 10, bridge: { top: 120, until: 110 } }, false],
])('a history %s', (_, patch, isWhole) => {
  expect(isWholeSince(mergeScopeCursor(undefined, patch), 50)).toBe(isWhole);
});

test.each<[string, ScopeCursor[], ScopeCursorPatch]>([
  ['that overlap', [cursor(90, 60), cursor(70, 10)], { newest: 90, oldest: 10, bridge: null }],
  [
    'with something missing between them',
    [cursor(30, 10), cursor(90, 60)],
    { newest: 30, oldest: 10, bridge: { top: 90, until: 60 } },
  ],
  [
    'of which one closes the gap of the other',
    [cursor(50, 10, { bridge: { top: 90, until: 70 } }), cursor(80, 40)],
    { newest: 90, oldest: 10, bridge: null },
  ],
  [
    'of which one is at its bottom',
    [cursor(90, 60, { exhausted: true }), cursor(40, 20)],
    { newest: 90, oldest: 20, bridge: null },
  ],
  ['that have nothing', [cursor(0, 0)], {}],
])('joins relays %s', (_, cursors, joined) => {
  expect(joinScopeCursors(cursors)).toEqual(joined);
});
