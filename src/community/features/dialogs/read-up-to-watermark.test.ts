import { expect, test } from 'vitest';
import { readUpToWatermark } from './read-up-to-watermark.ts';

const replies = [
  { id: 'c', created_at: 12 },
  { id: 'a', created_at: 10 },
  { id: 'b', created_at: 12 },
  { id: 'd', created_at: 13 },
];

test.each<[string, string, number, number]>([
  ['one of two replies of the same second', 'ab', 0, 10],
  ['all', 'abcd', 0, 13],
  ['only the last reply', 'd', 0, 0],
  ['all replies after the watermark', 'd', 12, 13],
])('readUpToWatermark for a reader who has seen %s', (_, seen, watermark, until) =>
  expect(readUpToWatermark(replies, new Set(seen), watermark)).toBe(until),
);
