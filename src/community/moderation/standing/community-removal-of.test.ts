import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { communityRemovalOf, type OwnStanding } from './community-removal-of.ts';

const [me, owner] = ['a', 'b'] as unknown as [Pubkey, Pubkey];
const kick = (ms: number) => ({ guestbook: { state: 'kick', ms } }) as const;
const ban = (banlistHeadAtSecs: number) => ({ banned: true, banlistHeadAtSecs });

test.each<[string, Partial<OwnStanding>, string | undefined]>([
  ['a ban', ban(11), 'ban'],
  ['a ban from before the member rejoined', ban(10), undefined],
  ['a kick', kick(10_001), 'kick'],
  ['a kick from before the member rejoined', kick(10_000), undefined],
  ['both', { ...ban(11), ...kick(10_001) }, 'ban'],
  ['a ban of the owner', { ...ban(11), ownerHex: me }, undefined],
  ['a ban from a community that is not in the member’s list', { ...ban(11), addedAtMs: undefined }, undefined],
])('communityRemovalOf a member after %s', (_, facts, removal) => {
  const member = { selfHex: me, ownerHex: owner, banned: false, banlistHeadAtSecs: undefined, guestbook: undefined };
  expect(communityRemovalOf({ ...member, addedAtMs: 10_000, ...facts })).toBe(removal);
});
