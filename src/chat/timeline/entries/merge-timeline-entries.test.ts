import { expect, test } from 'vitest';
import { entryAuthor, mergeTimelineEntries } from './merge-timeline-entries.ts';
import type { DrawnEntry } from './types.ts';

const message = (id: string, created_at: number) => ({ id, created_at, pubkey: 'ann', kind: 9, content: '', tags: [] });
const notice = (id: string, createdAt: number, author: string): DrawnEntry => ({
  id,
  createdAt,
  author,
  draw: () => null,
});

test('mergeTimelineEntries inserts other entries between messages by time, without duplicates', () => {
  const others = [
    notice('late', 2, 'ben'),
    notice('early', 1, 'cat'),
    notice('late', 2, 'ben'),
    notice('also', 2, 'dan'),
  ];
  const entries = mergeTimelineEntries([message('b', 2), message('a', 2)], others);
  expect(entries.map((entry) => [entry.id, entryAuthor(entry)])).toEqual([
    ['early', 'cat'],
    ['chat:b', 'ann'],
    ['chat:a', 'ann'],
    ['also', 'dan'],
    ['late', 'ben'],
  ]);
});
