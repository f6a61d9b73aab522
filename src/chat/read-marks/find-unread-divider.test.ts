import { expect, test } from 'vitest';
import { findUnreadDivider, type UnreadRow } from './find-unread-divider.ts';

const rows: readonly UnreadRow[] = [
  { id: 'a', createdAt: 10, author: 'ann' },
  { id: 'b', createdAt: 20, author: 'me' },
  { id: 'c', createdAt: 30, author: 'bob' },
];

test.each([
  ['after the last visit, below the user’s own messages', 10, true, { id: 'c', isSettled: true }],
  ['above the first row until older rows load', 5, true, { id: 'a', isSettled: false }],
  ['above the first row if there are no older rows', 5, false, { id: 'a', isSettled: true }],
  ['nowhere if everything is read', 30, true, { id: undefined, isSettled: true }],
  ['nowhere on the first visit', 0, true, { id: undefined, isSettled: true }],
])('the unread divider is placed %s', (_, lastRead, hasOlder, divider) =>
  expect(findUnreadDivider(rows, lastRead, 'me', hasOlder)).toEqual(divider),
);
