import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { mergeProtocols } from './merge-protocols.ts';

const message = (id: string, created_at: number) => ({ id, created_at, pubkey: '', kind: 14, tags: [], content: '' });
const old = [message('a', 10), message('b', 20), message('c', 30)];
const private17 = [message('x', 5), message('y', 20), message('z', 40)];

test.each([
  ['merges two complete histories by date', false, false, undefined, 'xabycz'],
  ['omits messages from before an incomplete legacy history', true, false, undefined, 'abycz'],
  ['omits messages from before the shorter of two incomplete histories', true, true, undefined, 'abycz'],
  ['keeps an older message if it is focused', true, false, 'x', 'xabycz'],
])('mergeProtocols %s', (_, oldHasMore, hasMore, focusId, order) => {
  const merged = mergeProtocols(
    { messages: old, hasMore: oldHasMore },
    { messages: private17, hasMore },
    ({ created_at }) => created_at,
    focusId,
  );
  expect(merged.map(({ id }) => id).join('')).toBe(order);
});

test('mergeProtocols sorts a message that was written offline by its arrival', () => {
  const late = { messages: private17, hasMore: false };
  const shownAt = ({ created_at, id }: TimelineMessage) => (id === 'x' ? 50 : created_at);
  const merged = mergeProtocols({ messages: old, hasMore: true }, late, shownAt);
  expect(merged.map(({ id }) => id).join('')).toBe('abyczx');
});
