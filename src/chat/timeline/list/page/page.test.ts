import { expect, test } from 'vitest';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import { findUnreadDivider, type UnreadRow } from './find-unread-divider.ts';
import { presentPath } from './use-legacy-focus-params.ts';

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

const channel: AppRoute = { kind: 'tavrine', communityId: 'c1', channelId: 'h1' };

test.each<[string, AppRoute, string, string | undefined]>([
  ['no focus', channel, '?x=1', undefined],
  ['a message', channel, '?m=m1&x=1', '/c/c1/h1/m/m1?x=1#end'],
  ['a message in a thread', channel, '?thread=t1&m=m1', '/c/c1/h1/t/t1/m/m1#end'],
  ['a thread that private messages lack', { kind: 'dm', peer: 'p' }, '?thread=t1&m=m1', '/dm/p/m/m1#end'],
])('an older link with %s', (_, route, search, path) => expect(presentPath(route, search, '#end')).toBe(path));
