import { expect, test } from 'vitest';
import { readUpToWatermark } from './read-up-to-watermark.ts';

const replies = [
  { id: 'c', created_at: 12 },
  { id: 'a', created_at: 10 },
  { id: 'b', created_at: 12 },
  { id: 'd', created_at: 13 },
];

test.each<[string, string, number, number]>([
  ['one of two that came in the same second', 'ab', 0, 10],
  ['all', 'abcd', 0, 13],
  ['the last one only', 'd', 0, 0],
  ['what has come since', 'd', 12, 13],
])('a thread is read as far as somebody has seen it whole: %s', (_, seen, watermark, until) =>
  expect(readUpToWatermark(replies, new Set(seen), watermark)).toBe(until),
);
