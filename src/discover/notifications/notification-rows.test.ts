import { expect, test } from 'vitest';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { listNotificationRows, mentionRow } from './notification-rows.ts';

const [COMMUNITY, CHANNEL, ROOT, MESSAGE] = ['c', 'd', 'e', 'f'].map((digit) => digit.repeat(64)) as [
  CommunityId,
  string,
  string,
  string,
];
const rowOf = (tags: string[][], createdAt = 100) =>
  mentionRow(
    { id: MESSAGE, pubkey: 'ana', content: 'hi', created_at: createdAt, tags } as TimelineMessage,
    COMMUNITY,
    100,
  );

test('a mention links to its message, and inside a thread if it is part of one', () => {
  expect(rowOf([['channel', CHANNEL]])?.route).toBe(`/c/${COMMUNITY}/${CHANNEL}/m/${MESSAGE}`);
  expect(
    rowOf([
      ['channel', CHANNEL],
      ['E', ROOT],
    ])?.route,
  ).toBe(`/c/${COMMUNITY}/${CHANNEL}/t/${ROOT}/m/${MESSAGE}`);
  expect(rowOf([])).toBeUndefined();
});

test('notifications are listed newest first, and only those after the last visit are unread', () => {
  const rows = [100, 101].map((secs) => rowOf([['channel', CHANNEL]], secs)!);
  expect(listNotificationRows([], rows).map(({ createdAt, unread }) => [createdAt, unread])).toEqual([
    [101, true],
    [100, false],
  ]);
});
