import { neventEncode, noteEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { commentTagsFor, replyParentIdOf } from './message-references.ts';

const [first, second] = ['ab'.repeat(32), 'cd'.repeat(32)] as const;

test.each([
  [
    'an answer',
    '',
    [
      ['q', first],
      ['q', second],
    ],
    first,
  ],
  [
    'one that also shows an event',
    `see nostr:${neventEncode({ id: first })}!`,
    [
      ['q', first],
      ['q', second],
    ],
    second,
  ],
  ['one that only shows events', noteEncode(first), [['q', first]], undefined],
  ['one with a broken code', 'note1qqqqqq', [['q', first]], first],
  [
    'one that names no event',
    '',
    [
      ['q', first.toUpperCase()],
      ['e', first],
    ],
    undefined,
  ],
  [
    'one that also has markers',
    '',
    [
      ['e', second, '', 'reply'],
      ['q', first],
    ],
    first,
  ],
  [
    'one from elsewhere',
    '',
    [
      ['e', first, '', 'root'],
      ['e', second, '', 'reply'],
    ],
    second,
  ],
  [
    'one that answers the first message of a thread',
    '',
    [
      ['e', second, '', 'mention'],
      ['e', first, '', 'root'],
    ],
    first,
  ],
  ['a private message from elsewhere', '', [['e', first]], first, 14],
  ['one that only mentions an event', '', [['e', first]], undefined],
])('the parent of %s', (_, content, tags, parent, kind = 9) =>
  expect(replyParentIdOf({ kind, content, tags })).toBe(parent),
);

test('a comment on a comment belongs to the same root', () => {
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
