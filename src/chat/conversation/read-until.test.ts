import { expect, test } from 'vitest';
import type { TimelineMessage } from '../timeline/fold/types.ts';
import { readUntil } from './read-until.ts';

const at = (created_at: number): TimelineMessage => ({
  id: `${created_at}`,
  pubkey: 'ann',
  kind: 9,
  created_at,
  content: '',
  tags: [],
});
const replies = [2, 3, 4, 5, 6].map(at);

test.each([
  ['nothing', [], [], 0],
  ['the first message', [1], [], 1],
  ['all replies except a hidden last one', [1, 2, 3, 4, 5], [6], 6],
  ['some replies, followed by hidden ones', [1, 2], [3, 4], 4],
  ['only the first message, with all replies hidden', [1], [2, 3, 4, 5, 6], 6],
])('readUntil passes hidden replies if the user has seen %s', (_, seen, hidden, until) =>
  expect(readUntil(seen.map(at), replies, ({ created_at }) => !hidden.includes(created_at))).toBe(until),
);
