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
  ['never shrinks the covered range', cursor(50, 20), { newest: 60, oldest: 30 }, cursor(60, 20)],
  ['ignores a patch for other streams', cursor(50, 20), { streams: 'old', oldest: 5 }, cursor(50, 20)],
  ['ignores a patch as long as no newest time is known', cursor(0, 0), { oldest: 20, exhausted: true }, cursor(0, 0)],
  [
    'stores a gap',
    cursor(50, 20),
    { bridge: { top: 90, until: 70 } },
    cursor(50, 20, { bridge: { top: 90, until: 70 } }),
  ],
  [
    'removes a gap that was closed',
    cursor(50, 20, { bridge: { top: 90, until: 70 } }),
    { newest: 90, bridge: null },
    cursor(90, 20),
  ],
  [
    'removes a gap that another reader has covered',
    cursor(50, 20, { bridge: { top: 90, until: 70 } }),
    { newest: 75 },
    cursor(75, 20),
  ],
])('mergeScopeCursor %s', (_, stored, patch, merged) => {
  expect(mergeScopeCursor(stored, patch)).toEqual(merged);
});

test.each<[string, ScopeCursor, ScopeCursor]>([
  ['adds a gap below newer messages', cursor(50, 20), cursor(50, 20, { bridge: { top: 9_400, until: 71 } })],
  ['adds no gap if its range was already read', cursor(70, 20), cursor(70, 20)],
  [
    'extends an existing gap',
    cursor(50, 20, { bridge: { top: 65, until: 60 } }),
    cursor(50, 20, { bridge: { top: 9_400, until: 71 } }),
  ],
  [
    'keeps a gap that already contains the new one',
    cursor(50, 20, { bridge: { top: 9_400, until: 60 } }),
    cursor(50, 20, { bridge: { top: 9_400, until: 60 } }),
  ],
])('withHole %s', (_, stored, expected) => expect(withHole(stored, 70, 10_000)).toEqual(expected));

test.each<[string, ScopeCursorPatch, boolean]>([
  ['is true if the history was read further back', { newest: 90, oldest: 10 }, true],
  ['is true if the history was read to its first message', { newest: 90, oldest: 60, exhausted: true }, true],
  ['is false if the history was not read that far', { newest: 90, oldest: 60 }, false],
  ['is false if there is a gap above', { newest: 90, oldest: 10, bridge: { top: 120, until: 110 } }, false],
])('isWholeSince %s', (_, patch, isWhole) => {
  expect(isWholeSince(mergeScopeCursor(undefined, patch), 50)).toBe(isWhole);
});

test.each<[string, ScopeCursor[], ScopeCursorPatch]>([
  ['that overlap', [cursor(90, 60), cursor(70, 10)], { newest: 90, oldest: 10, bridge: null }],
  [
    'with a gap between them',
    [cursor(30, 10), cursor(90, 60)],
    { newest: 30, oldest: 10, bridge: { top: 90, until: 60 } },
  ],
  [
    'of which one closes the gap of the other',
    [cursor(50, 10, { bridge: { top: 90, until: 70 } }), cursor(80, 40)],
    { newest: 90, oldest: 10, bridge: null },
  ],
  [
    'of which one reaches the first message',
    [cursor(90, 60, { exhausted: true }), cursor(40, 20)],
    { newest: 90, oldest: 20, bridge: null },
  ],
  ['that are empty', [cursor(0, 0)], {}],
])('joinScopeCursors joins ranges %s', (_, cursors, joined) => {
  expect(joinScopeCursors(cursors)).toEqual(joined);
});
