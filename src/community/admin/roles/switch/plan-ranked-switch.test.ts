import { hexToBytes } from '@noble/hashes/utils.js';
import { beforeEach, expect, test } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { CommunityFixture, idOf, keyOf } from '#src/community/protocol/editions/community.fixture.ts';
import { clearControlEditionMemos } from '#src/community/protocol/editions/opened-editions.ts';
import { openPrivateChannelSeal } from '#src/community/protocol/editions/private-channel-seal.ts';
import { foldControlState } from '#src/community/protocol/fold/fold-control-state.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import { memberPermissions } from '#src/community/protocol/roster/member-permissions.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import { serializeRoleV1 } from '#src/community/protocol/roster/role-content.ts';
import { canViewChannel } from '#src/community/protocol/rules/channel-access.ts';
import type { ChannelKey, Role } from '#src/community/protocol/types.ts';
import { sortedCategories } from '#src/community/sync/channels/channel-order.ts';
import { planRankedSwitch } from './plan-ranked-switch.ts';

beforeEach(clearControlEditionMemos);

const [owner, admin, diver] = [keyOf('0'), keyOf('1'), keyOf('2')];
const [SQUARE, VAULT, CAVE, REEF] = ['5', '6', '7', '8'].map((digit) => idOf(digit) as ChannelId) as [
  ChannelId,
  ChannelId,
  ChannelId,
  ChannelId,
];
const vaultKey: ChannelKey = {
  id: hexToBytes(VAULT),
  key: new Uint8Array(32).fill(3),
  epoch: 2n,
  name: '',
  priors: [],
};

class OldTown extends CommunityFixture {
  constructor() {
    super(false);
    this.role(idOf('a'), { position: 1, permissions: P.MANAGE_ROLES | P.BAN });
    this.role(idOf('b'), { position: 1, permissions: P.KICK });
    this.role(idOf('c'), { position: 7, permissions: 0n, scope: { kind: 'channel', channelId: VAULT } });
    this.grant('1', 'a');
    this.grant('2', 'c');
    this.channel(SQUARE, 'square', 1, 'Town ');
    this.channel(VAULT, 'vault', 0, 'town', true);
    this.channel(CAVE, 'cave', 2, '', true);
    this.channel(REEF, 'reef');
  }

  private role(roleId: string, more: Pick<Role, 'position' | 'permissions'> & Partial<Role>): void {
    const role = { roleId, name: roleId.charAt(0), color: 0, scope: { kind: 'server' }, ...more } as const;
    this.write(owner, EDITION.legacyRole, roleId, serializeRoleV1(role));
  }

  private grant(member: string, role: string): void {
    const grant = { member: keyOf(member), roleIds: [idOf(role)] };
    this.write(owner, EDITION.grant, this.ids.grant(grant.member), serializeGrant(grant));
  }

  private channel(id: string, name: string, position?: number, category?: string, isPrivate = false): void {
    const custom = {
      mine: 1,
      ...(position !== undefined && { 'sarvik.order': { position } }),
      ...(category && { 'sarvik.category': { name: category } }),
    };
    this.write(owner, EDITION.channel, id, JSON.stringify({ name, private: isPrivate, custom }));
  }

  fold = () =>
    foldControlState(this.editions, this.communityId, owner, nowMs(), undefined, undefined, {
      heldChannels: [vaultKey],
    });
  editBy = (actor = owner) => ({ state: this.fold(), communityId: this.communityId, actor });
}

test('members keep their permissions and channels when the community switches to ranked roles', () => {
  const town = new OldTown();
  const { rumors, unfiled } = planRankedSwitch(town.editBy(), undefined, [vaultKey]);
  for (const rumor of rumors) town.take(rumor);
  const state = town.fold();
  const { categories, channels, roster } = state;
  expect(state.rankedRoster).toBe(true);
  expect(memberPermissions(roster, admin)).toBe(DEFAULT_EVERYONE_PERMISSIONS | P.MANAGE_ROLES | P.BAN);
  expect(roster.roles.map(({ display, name, rank }) => [name, rank, display ?? false])).toEqual([
    ['a', roster.roles[1]?.rank, true],
    ['b', roster.roles[0]?.rank, true],
    ['c', expect.stringMatching(/./), false],
  ]);
  const viewers = (channel: ChannelId) => [admin, diver].filter((who) => canViewChannel(roster, owner, who, channel));
  expect([viewers(VAULT), viewers(CAVE)]).toEqual([[diver], []]);

  expect(unfiled).toEqual([CAVE]);
  expect(sortedCategories(state).map(({ name }) => name)).toEqual(['town']);
  const [category] = categories?.keys() ?? [];
  const { metadata: vault } = openPrivateChannelSeal(channels.get(VAULT)!.sealed!, vaultKey)!;
  const square = channels.get(SQUARE)!.metadata;
  expect([vault.name, vault.category, square.category]).toEqual(['vault', category, category]);
  expect(vault.position! < square.position!).toBe(true);
  expect([square.custom, channels.get(REEF)?.metadata.category]).toEqual([{ mine: 1 }, undefined]);
  expect(() => planRankedSwitch(town.editBy())).toThrow('already uses ranked roles');
});

test('only the owner can switch to ranked roles, and only with at most 256 channels', () => {
  const town = new OldTown();
  expect(() => planRankedSwitch(town.editBy(admin))).toThrow('Only the owner');
  for (let index = 0; index < 253; index++) {
    town.write(owner, EDITION.channel, index.toString(16).padStart(64, '0'), '{"name":"x","private":false}');
  }
  expect(() => planRankedSwitch(town.editBy())).toThrow('at most 256 channels');
});
