import { expect, test } from 'vitest';
import type { ScopeCursorPatch } from '#src/community/sync/history/scope-cursor.ts';
import { mergeScopeCursor } from '#src/community/sync/history/merge-scope-cursors.ts';
import { isDownloading } from './is-downloading.ts';

test.each<[string, ScopeCursorPatch | undefined, boolean]>([
  ['that no relay was asked about', undefined, true],
  ['of which no relay has told anything yet', { reopen: true }, true],
  ['in which nobody has written', { exhausted: false }, false],
  ['read in part', { newest: 9, oldest: 5 }, true],
  ['read to its beginning', { newest: 9, oldest: 1, exhausted: true }, false],
  ['with a gap', { newest: 9, oldest: 1, exhausted: true, bridge: { top: 30, until: 20 } }, true],
])('a channel %s', (_, patch, expected) => {
  expect(isDownloading(patch && mergeScopeCursor(undefined, patch))).toBe(expected);
});
