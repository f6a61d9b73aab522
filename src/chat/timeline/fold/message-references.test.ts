import { neventEncode, noteEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { commentTagsFor, replyParentIdOf } from './message-references.ts';

const [first, second] = ['ab'.repeat(32), 'cd'.repeat(32)] as const;

test.each([
  [
    'a reply',
    '',
    [
      ['q', first],
      ['q', second],
    ],
    first,
  ],
  [
    'a reply that also embeds an event',
    `see nostr:${neventEncode({ id: first })}!`,
    [
      ['q', first],
      ['q', second],
    ],
    second,
  ],
  ['a message that only embeds an event', noteEncode(first), [['q', first]], undefined],
  ['a reply with an invalid id in its text', 'note1qqqqqq', [['q', first]], first],
  [
    'a message with an invalid q tag',
    '',
    [
      ['q', first.toUpperCase()],
      ['e', first],
    ],
    undefined,
  ],
  [
    'a reply with both a q tag and a marked e tag',
    '',
    [
      ['e', second, '', 'reply'],
      ['q', first],
    ],
    first,
  ],
  [
    'a reply with marked e tags',
    '',
    [
      ['e', first, '', 'root'],
      ['e', second, '', 'reply'],
    ],
    second,
  ],
  [
    'a reply to the root of a thread',
    '',
    [
      ['e', second, '', 'mention'],
      ['e', first, '', 'root'],
    ],
    first,
  ],
  ['a direct message with an unmarked e tag', '', [['e', first]], first, 14],
  ['a channel message with an unmarked e tag', '', [['e', first]], undefined],
])('replyParentIdOf for %s', (_, content, tags, parent, kind = 9) =>
  expect(replyParentIdOf({ kind, content, tags })).toBe(parent),
);

test('commentTagsFor gives a reply to a comment the same root', () => {
  const message = { id: first, pubkey: 'ann', kind: 9, tags: [['p', 'x']] };
  const tags = commentTagsFor(message);
  expect(tags.slice(0, 3)).toEqual([
    ['K', '9'],
    ['E', first, '', 'ann'],
    ['P', 'ann'],
  ]);
  expect(commentTagsFor({ id: second, pubkey: 'ben', kind: 1111, tags })).toEqual([
    ...tags.slice(0, 3),
    ['k', '1111'],
    ['e', second, '', 'ben'],
    ['p', 'ben'],
  ]);
});
