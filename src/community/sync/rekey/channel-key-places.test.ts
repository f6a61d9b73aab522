import { expect, test } from 'vitest';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { ChannelKey, Community } from '#src/community/protocol/types.ts';
import { newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { channelKeyPlaces } from './channel-key-places.ts';

const MONTH_SECS = 2_592_000;
const CHANGES = 50;

/**
 * An old community whose root was replaced every month, and with `isRenewed` also the keys of its 31 private channels.
 */
function oldCommunity(isRenewed: boolean): Community {
  const { community } = freshCommunity('Harbour', newMember().pubkey, []);
  const olderRoots = Array.from({ length: CHANGES }, (_, month) => {
    return { epoch: BigInt(month), key: randomKey32(), retiredAt: (month + 1) * MONTH_SECS };
  }).toReversed();
  const newChannel = (): ChannelKey => ({
    id: randomKey32(),
    key: randomKey32(),
    epoch: BigInt(CHANGES),
    name: '',
    priors: isRenewed ? olderRoots : [],
  });
  return {
    ...community,
    rootEpoch: BigInt(CHANGES),
    heldRoots: [{ epoch: BigInt(CHANGES), key: community.root }, ...olderRoots],
    privateChannels: Array.from({ length: 31 }, newChannel),
  };
}

test('channelKeyPlaces does not search under older roots for successors of newer keys', () => {
  const { older, recent } = channelKeyPlaces(oldCommunity(true));
  expect(older).toEqual([]);
  expect(recent.flat()).toHaveLength(31 * 9 * 2);
});

test('channelKeyPlaces splits the keys of many channels into requests of an accepted size', () => {
  const { older, recent } = channelKeyPlaces(oldCommunity(false));
  expect(older.flat()).toHaveLength(31 * 9 * (CHANGES - 1));
  const address = `"${'a'.repeat(64)}",`;
  for (const places of [...older, ...recent]) expect(places.length * address.length).toBeLessThan(60_000);
});
