import { expect, test } from 'vitest';
import type { DmConversationKey } from '#src/dm/types.ts';
import { listSharePeers } from './list-share-peers.ts';

const [ada, ben, cai, dot] = ['a', 'b', 'c', 'd'].map((letter) => letter.repeat(64)) as [
  DmConversationKey,
  DmConversationKey,
  DmConversationKey,
  DmConversationKey,
];

test('listSharePeers returns pinned users first, even without messages, and omits groups', () => {
  const group = `${ada},${ben}` as DmConversationKey;
  const peers = listSharePeers([group, ada, ben, cai], [dot, group, cai, 'nobody']);
  expect(peers.map(({ isPinned, peer }) => [peer, isPinned])).toEqual([
    [cai, true],
    [dot, true],
    [ada, false],
    [ben, false],
  ]);
});
