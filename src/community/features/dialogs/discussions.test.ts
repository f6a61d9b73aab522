import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { discussionsInWindow, freshReplyOf, revivedMessage } from './discussions.ts';

const HOUR = 3_600;
const message = (id: string, created_at: number, pubkey = 'ann', parentId?: string): TimelineMessage => ({
  id,
  pubkey,
  created_at,
  kind: parentId ? 1111 : 9,
  content: '',
  tags: [['channel', 'c'], ...(parentId ? [['e', parentId]] : [])],
});

test('revivedMessage returns the first message after a pause of six hours', () => {
  const [early, late] = [message('a', 8 * HOUR), message('b', 15 * HOUR)];
  expect(revivedMessage([late, early], 9 * HOUR)).toBe(late);
  expect(revivedMessage([late, early], 9 * HOUR, 14 * HOUR)).toBeUndefined();
  expect(revivedMessage([early, message('b', 14 * HOUR - 1)], 0)).toBeUndefined();
});

test('discussionsInWindow does not list messages of a dialog as a separate discussion', () => {
  const chain = (id: string, ...messages: TimelineMessage[]) => ({ id, messages });
  const held = message('held', 10);
  const dialog = { dialog: { id: 'd' }, activity: { visibleMessages: [held, message('later', 8 * HOUR)] } } as never;
  const conversations = [
    chain('x', held, message('answer', 11)),
    chain('y', message('y1', 5), message('y2', 30)),
    chain('alone', message('z', 30)),
    chain('past', message('p1', 1), message('p2', 2)),
  ];
  const { discussions, replies } = discussionsInWindow(conversations, [dialog], 5, 9 * HOUR);
  expect(discussions.map(({ id }) => id)).toEqual(['d', 'y']);
  expect(replies.map(({ id }) => id)).toEqual(['d']);
});

test('freshReplyOf returns a recent reply between two other members', () => {
  const messages = [
    message('a', 100),
    message('b', 2_000, 'ben', 'a'),
    message('c', 2_100, 'me', 'a'),
    message('d', 2_200, 'ben', 'b'),
    message('e', 2_300, 'ben', 'not loaded'),
  ];
  expect(freshReplyOf(messages, 2_400, 'me')?.id).toBe('b');
  expect(freshReplyOf(messages, 4_000, 'me')).toBeUndefined();
});
