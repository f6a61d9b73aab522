import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { idOf, NOW_MS, personOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { foldParticipatedThreads } from './fold-participated-threads.ts';
import { isTombstoneRow } from '#src/chat/timeline/list/threads/tombstone.ts';

const reply = (id: string, author: string, root: string, second: number) =>
  rowOf(id, author, { kind: 1111, tags: [['E', idOf(root)]], ms: NOW_MS + second * 1000 });

test('foldParticipatedThreads returns threads that the user started or answered, latest reply first', () => {
  const [here, there] = ['c1', 'c2'].map((name) => idOf(name) as string as ChannelId) as [ChannelId, ChannelId];
  const threads = foldParticipatedThreads(
    new Map([
      [
        here,
        [
          rowOf('begun', 'me'),
          reply('1', 'ann', 'begun', 1),
          reply('2', 'bob', 'begun', 2),
          reply('3', 'ann', 'begun', 3),
          rowOf('foreign', 'ann'),
          reply('4', 'bob', 'foreign', 9),
          rowOf('unanswered', 'me'),
        ],
      ],
      [
        there,
        [
          reply('5', 'me', 'not loaded', 5),
          rowOf('6', 'ann', {
            ...reply('6', 'ann', 'my old one', 4),
            tags: [
              ['E', idOf('my old one')],
              ['P', personOf('me')],
            ],
          }),
        ],
      ],
    ]),
    personOf('me'),
  );
  expect(threads.map(({ root, channelIdHex, replyCount }) => [root.id, channelIdHex, replyCount])).toEqual([
    [idOf('not loaded'), there, 1],
    [idOf('my old one'), there, 1],
    [idOf('begun'), here, 3],
  ]);
  expect(threads.map(({ root }) => isTombstoneRow(root))).toEqual([true, true, false]);
  expect(threads[2]).toMatchObject({
    lastReplyAt: NOW_MS / 1000 + 3,
    participants: [personOf('ann'), personOf('bob')],
  });
});
