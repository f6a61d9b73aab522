import { expect, test } from 'vitest';
import { isValidReactionContent, reactionEmojiTags } from './reaction-content.ts';
import { tallyReactions } from './tally-reactions.ts';

test.each([
  ['', true],
  ['-', true],
  [':party_cat-2~+:', true],
  [`:${'x'.repeat(49)}:`, false],
  [':two words:', false],
  ['😀'.repeat(12), true],
  ['😀'.repeat(13), false],
  ['x://y', false],
])('isValidReactionContent(%j) returns %s', (content, isValid) =>
  expect(isValidReactionContent(content)).toBe(isValid),
);

test('reactionEmojiTags returns the image of a custom emoji, and no tags for other emoji', () => {
  expect(reactionEmojiTags(':cat:', 'https://a.example/c')).toEqual([['emoji', 'cat', 'https://a.example/c']]);
  expect(reactionEmojiTags('👍', 'https://a.example/c')).toEqual([]);
});

test('tallyReactions counts each user once per emoji, the most frequent emoji first', () => {
  const reaction = (id: string, pubkey: string, content: string, created_at = 1, tags: string[][] = []) => ({
    id,
    pubkey,
    kind: 7,
    content,
    created_at,
    tags,
  });
  const events = [
    reaction('1', 'ann', ':cat:', 1, [['emoji', 'cat', 'https://a.example/c']]),
    reaction('2', 'me', '+'),
    reaction('3', 'me', '👍', 2),
    reaction('4', 'ann', ''),
    reaction('5', 'eve', ':cat:'),
    reaction('6', 'eve', ':cat:'),
  ];
  expect(tallyReactions(events, 'me', new Set(['eve']))).toEqual([
    { key: '👍', count: 2, pubkeys: ['me', 'ann'], mine: true, mineEventId: '3' },
    { key: ':cat:', url: 'https://a.example/c', count: 1, pubkeys: ['ann'], mine: false },
  ]);
});
