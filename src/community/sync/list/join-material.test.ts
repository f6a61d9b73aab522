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

test('a community comes back from its stored form, also after it was founded anew', () => {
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
  ['a root that is no key', { community_root: 'abc' }],
  ['a broken epoch', { root_epoch: 1.5 }],
])('%s makes no community', (_, current) => expect(open(current)).toBeUndefined());

test.each<[string, Partial<JoinMaterial>, Partial<Community>]>([
  ['a control root that belongs to another address', { control_root: 'c'.repeat(64) }, { controlRoot: undefined }],
  [
    'an older root that is none',
    { held_roots: [{ epoch: 1, key: 'x' }, null as unknown as RetiredKey] },
    { heldRoots: community.heldRoots },
  ],
  ['a channel without a key', { channels: [{ id: 'd'.repeat(64), epoch: 1, name: '' }] }, { privateChannels: [] }],
  [
    'a relay that is none',
    { relays: ['https://x.example', 'wss://y.example/'] },
    { relays: ['wss://y.example'] as never },
  ],
])('%s is left out alone', (_, current, expected) => expect(open(current)).toEqual({ ...community, ...expected }));

test("a channel's next epoch lies above all that were ever seen", () => {
  const [channel] = community.privateChannels;
  const id = bytesToHex(channel!.id) as ChannelId;
  expect(nextChannelEpoch(community.privateChannels, id)).toBe(5n);
  expect(nextChannelEpoch(community.privateChannels, id, 8n)).toBe(9n);
  expect(nextChannelEpoch([], id)).toBe(1n);
});
