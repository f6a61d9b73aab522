import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { communityFromEntry, joinMaterialFromCommunity, nextChannelEpoch } from './join-material.ts';
import type { JoinMaterial, RetiredKey } from './types.ts';

const OWNER = 'a'.repeat(64) as Pubkey;
const { community: founded } = freshCommunity('Tavern', OWNER, ['wss://relay.example']);
const community: Community = {
  ...founded,
  heldRoots: [...founded.heldRoots],
  privateChannels: [
    {
      id: randomKey32(),
      key: randomKey32(),
      epoch: 4n,
      name: 'staff',
      priors: [{ epoch: 2n, key: randomKey32(), retiredAt: 77 }],
    },
  ],
};
const material = joinMaterialFromCommunity(community, { relays: community.relays });
const open = (current: Partial<JoinMaterial>, seed: Partial<JoinMaterial> = current) =>
  communityFromEntry({
    community_id: community.idHex,
    added_at: 1,
    current: { ...material, ...current },
    seed: { ...material, ...seed },
  });

test('communityFromEntry restores a community from its join material, also after a re-founding', () => {
  expect(open({})).toEqual(community);
  const [first] = community.heldRoots;
  const root = randomKey32();
  const refounded: Community = {
    ...community,
    root,
    rootEpoch: 1n,
    controlPk: undefined,
    controlRoot: undefined,
    refounder: OWNER,
    heldRoots: [
      { epoch: 1n, key: root, refounder: OWNER },
      { ...first!, retiredAt: 99 },
    ],
  };
  expect(open(joinMaterialFromCommunity(refounded, { prior: material }), {})).toMatchObject({
    rootEpoch: 1n,
    heldRoots: refounded.heldRoots,
    relays: community.relays,
  });
});

test.each<[string, Partial<JoinMaterial>]>([
  ['another owner', { owner: 'b'.repeat(64) }],
  ['an invalid root', { community_root: 'abc' }],
  ['an invalid epoch', { root_epoch: 1.5 }],
])('communityFromEntry returns undefined for %s', (_, current) => expect(open(current)).toBeUndefined());

test.each<[string, Partial<JoinMaterial>, Partial<Community>]>([
  ['a control root that does not match its address', { control_root: 'c'.repeat(64) }, { controlRoot: undefined }],
  [
    'an invalid older root',
    { held_roots: [{ epoch: 1, key: 'x' }, null as unknown as RetiredKey] },
    { heldRoots: community.heldRoots },
  ],
  ['a channel without a key', { channels: [{ id: 'd'.repeat(64), epoch: 1, name: '' }] }, { privateChannels: [] }],
  ['an invalid relay', { relays: ['https://x.example', 'wss://y.example/'] }, { relays: ['wss://y.example'] as never }],
])('communityFromEntry drops only %s', (_, current, expected) =>
  expect(open(current)).toEqual({ ...community, ...expected }),
);

test('nextChannelEpoch is higher than every known epoch of the channel', () => {
  const [channel] = community.privateChannels;
  const id = bytesToHex(channel!.id) as ChannelId;
  expect(nextChannelEpoch(community.privateChannels, id)).toBe(5n);
  expect(nextChannelEpoch(community.privateChannels, id, 8n)).toBe(9n);
  expect(nextChannelEpoch([], id)).toBe(1n);
});
