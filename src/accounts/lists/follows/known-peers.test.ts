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
  ['followed and accepted people', { followed: [ben, 'nobody', ben], accepted: [ana] }, [ana, ben], []],
  ['a pinned conversation', { pinned: [ana] }, [ana], [ana]],
  [
    'a pinned group, in which nobody is known by themselves',
    { pinned: [`${ana},${ben},${cem}`] },
    [],
    [`${ana},${ben},${cem}`],
  ],
  [
    'conversations that the account began',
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
    'nobody who is blocked, but the groups with them',
    { followed: [ana, dia], accepted: [dia], pinned: [dia, `${ana},${dia}`], muted: new Set([dia]) },
    [ana],
    [`${ana},${dia}`],
  ],
])('known are %s', (_, given, knownPeers, knownConversationKeys) => {
  expect(findKnownPeers({ ...sources, ...given })).toMatchObject({ knownPeers, knownConversationKeys });
});
