import { expect, test } from 'vitest';
import type { ScopeCursorPatch } from '#src/community/sync/history/scope-cursor.ts';
import { mergeScopeCursor } from '#src/community/sync/history/merge-scope-cursors.ts';
import { isDownloading } from './is-downloading.ts';

test.each<[string, ScopeCursorPatch | undefined, boolean]>([
  ['that has not been requested yet', undefined, true],
  ['without an answer from any relay', { reopen: true }, true],
  ['without messages', { exhausted: false }, false],
  ['that is partly loaded', { newest: 9, oldest: 5 }, true],
  ['that is completely loaded', { newest: 9, oldest: 1, exhausted: true }, false],
  ['with a gap', { newest: 9, oldest: 1, exhausted: true, bridge: { top: 30, until: 20 } }, true],
])('isDownloading for a channel %s', (_, patch, expected) => {
  expect(isDownloading(patch && mergeScopeCursor(undefined, patch))).toBe(expected);
});
