import { expect, test } from 'vitest';
import { findKnownPeers } from './known-peers.ts';

const [ana, ben, cem, dia] = ['a', 'b', 'c', 'd'].map((letter) => letter.repeat(64)) as [
  string,
  string,
  string,
  string,
];

const sources = { followed: [], accepted: [], pinned: [], conversations: [], muted: new Set<string>() };

test.each([
  [
    'followed and accepted users, without duplicates and invalid keys',
    { followed: [ben, 'nobody', ben], accepted: [ana] },
    [ana, ben],
    [],
  ],
  ['the user of a pinned conversation', { pinned: [ana] }, [ana], [ana]],
  ['a pinned group, but not its members', { pinned: [`${ana},${ben},${cem}`] }, [], [`${ana},${ben},${cem}`]],
  [
    'conversations that the account started',
    {
      conversations: [
        { key: ana, mine: true },
        { key: ben, mine: false },
      ],
    },
    [ana],
    [ana],
  ],
  [
    'no blocked user, but the pinned groups with that user',
    { followed: [ana, dia], accepted: [dia], pinned: [dia, `${ana},${dia}`], muted: new Set([dia]) },
    [ana],
    [`${ana},${dia}`],
  ],
])('findKnownPeers returns %s', (_, given, knownPeers, knownConversationKeys) => {
  expect(findKnownPeers({ ...sources, ...given })).toMatchObject({ knownPeers, knownConversationKeys });
});
