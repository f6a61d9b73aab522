import { expect, test } from 'vitest';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { derivableStreamKeys } from './derivable-stream-keys.ts';

test('derivableStreamKeys covers the next eight epochs of each private channel', () => {
  const { community } = freshCommunity('Harbour', newMember().pubkey, []);
  const channel = () => ({ id: randomKey32(), key: randomKey32(), epoch: 3n, name: '', priors: [] });
  const keys = derivableStreamKeys({
    ...community,
    rootEpoch: 2n,
    heldRoots: [2n, 1n, 0n].map((epoch) => ({ epoch, key: randomKey32() })),
    privateChannels: [channel(), channel(), channel()],
  });
  // Three control streams, two guestbooks, the end of the community, the next root.
  expect(new Set(keys.map(({ pk }) => pk)).size).toBe(7 + 48);
});
