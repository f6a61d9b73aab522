import { expect, test } from 'vitest';
import { findUnreadDivider, type UnreadRow } from './find-unread-divider.ts';

const rows: readonly UnreadRow[] = [
  { id: 'a', createdAt: 10, author: 'ann' },
  { id: 'b', createdAt: 20, author: 'me' },
  { id: 'c', createdAt: 30, author: 'bob' },
];

test.each([
  ['after the last visit, past what was written on it', 10, true, { id: 'c', isSettled: true }],
  ['above everything, until older rows come', 5, true, { id: 'a', isSettled: false }],
  ['above everything when there are no older rows', 5, false, { id: 'a', isSettled: true }],
  ['nowhere when all is read', 30, true, { id: undefined, isSettled: true }],
  ['nowhere on the first visit', 0, true, { id: undefined, isSettled: true }],
])('the unread divider stands %s', (_, lastRead, hasOlder, divider) =>
  expect(findUnreadDivider(rows, lastRead, 'me', hasOlder)).toEqual(divider),
);
