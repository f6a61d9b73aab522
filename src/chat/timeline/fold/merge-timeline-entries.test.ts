import { expect, test } from 'vitest';
import { entryAuthor, isGitEntry, mergeTimelineEntries } from './merge-timeline-entries.ts';
import type { GitActivity, TimelineEntry } from './types.ts';

const message = (id: string, created_at: number) => ({ id, created_at, pubkey: 'ann', kind: 9, content: '', tags: [] });

test('one list of messages in their order, with git activities and notices in between, each once', () => {
  const activities: GitActivity[] = [
    { type: 'comment', createdAt: 2, comment: { id: 'c', author: 'ben' }, ticket: { id: 't' } },
    { type: 'status-change', createdAt: 1, status: { event: { id: 's' }, author: 'cat' }, ticket: { id: 't' } },
    { type: 'comment', createdAt: 2, comment: { id: 'c', author: 'ben' }, ticket: { id: 't' } },
  ];
  const timer: TimelineEntry = { type: 'dm-timer', id: 'dm-timer:x', createdAt: 2, author: 'dan', seconds: 60 };
  const entries = mergeTimelineEntries([message('b', 2), message('a', 2)], activities, [timer]);
  expect(entries.map((entry) => [entry.id, entryAuthor(entry), isGitEntry(entry)])).toEqual([
    ['git:s', 'cat', true],
    ['chat:b', 'ann', false],
    ['chat:a', 'ann', false],
    ['dm-timer:x', 'dan', false],
    ['git:c', 'ben', true],
  ]);
});
