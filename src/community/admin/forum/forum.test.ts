import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { buildForumThreads } from './forum-threads.ts';
import { forumTitle, forumTitleBytes, forumTitleTags } from './forum-titles.ts';

const message = (id: string, created_at: number, subject?: string, pubkey = 'ana'): TimelineMessage => ({
  id,
  pubkey,
  created_at,
  kind: 9,
  content: '',
  tags: subject === undefined ? [] : [['subject', subject]],
});

test.each([
  ['  The  long\n cable ', 'The long cable'],
  ['x'.repeat(300), 'x'.repeat(256)],
  [`${'x'.repeat(254)}€`, 'x'.repeat(254)],
  [' \n', undefined],
  ['\u200b \u2060', undefined],
  ['\u202egpj.exe', 'gpj.exe'],
])('forumTitle of a post with the subject %j is %j', (subject, title) =>
  expect(forumTitle(message('a', 1, subject))).toBe(title),
);

test('forumTitleTags rejects an empty title and one over 256 bytes', () => {
  expect(forumTitleTags(' The  cable ')).toEqual([['subject', 'The cable']]);
  expect(forumTitleBytes(' € € ')).toBe(7);
  expect(() => forumTitleTags(' \n')).toThrow('A post needs a title.');
  expect(() => forumTitleTags('\u200b')).toThrow('A post needs a title.');
  expect(() => forumTitleTags('€'.repeat(86))).toThrow('Titles are limited to 256 bytes.');
});

test('buildForumThreads sorts pinned posts first, and reports the latest activity', () => {
  const posts = [message('a', 10, 'Old'), message('b', 20, 'New'), message('c', 5, 'Pinned'), message('d', 30)];
  const replies = new Map([
    ['a', [message('r1', 40, '', 'ben'), message('r2', 50, '', 'cem'), message('r3', 50, '', 'ben')]],
  ]);
  const order = (sort: 'active' | 'newest') =>
    buildForumThreads(posts, (id) => replies.get(id) ?? [], { sort, isPinned: (id) => id === 'c' });
  expect(order('newest').map(({ title }) => title)).toEqual(['Pinned', 'New', 'Old']);
  expect(order('active').map(({ title }) => title)).toEqual(['Pinned', 'Old', 'New']);
  expect(order('active')[1]).toMatchObject({
    replyCount: 3,
    lastActivityAt: 50,
    lastActivityBy: 'cem',
    participants: ['ben', 'cem'],
  });
});
