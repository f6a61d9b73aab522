import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { mergeProtocols } from './merge-protocols.ts';

const message = (id: string, created_at: number) => ({ id, created_at, pubkey: '', kind: 14, tags: [], content: '' });
const old = [message('a', 10), message('b', 20), message('c', 30)];
const private17 = [message('x', 5), message('y', 20), message('z', 40)];

test.each([
  ['both are whole', false, false, undefined, 'xabycz'],
  ['old-style messages may go on', true, false, undefined, 'abycz'],
  ['so may private ones', true, true, undefined, 'abycz'],
  ['somebody was sent to an earlier one', true, false, 'x', 'xabycz'],
])('in one order, when %s', (_, oldHasMore, hasMore, focusId, order) => {
  const merged = mergeProtocols(
    { messages: old, hasMore: oldHasMore },
    { messages: private17, hasMore },
    ({ created_at }) => created_at,
    focusId,
  );
  expect(merged.map(({ id }) => id).join('')).toBe(order);
});

test('a message that was written offline long ago shows when it comes', () => {
  const late = { messages: private17, hasMore: false };
  const shownAt = ({ created_at, id }: TimelineMessage) => (id === 'x' ? 50 : created_at);
  const merged = mergeProtocols({ messages: old, hasMore: true }, late, shownAt);
  expect(merged.map(({ id }) => id).join('')).toBe('abyczx');
});
