// For tests: a community with ranked roles, with an admin above a moderator above a helper, a channel and a category.
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { CommunityFixture, idOf, keyOf } from '#src/community/protocol/editions/community.fixture.ts';
import { foldControlState } from '#src/community/protocol/fold/fold-control-state.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import { serializeEveryone, serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import type { ControlState, Hex64 } from '#src/community/protocol/types.ts';
import type { RankedEdit } from './ranked/ranked-edit.ts';

export const [owner, admin, moderator, helper, guest] = ['0', '1', '2', '3', '4'].map(keyOf) as [
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
];
export const [ADMIN, MODERATOR, HELPER, PAINTER] = ['a', 'b', 'c', 'd'].map(idOf) as [Hex64, Hex64, Hex64, Hex64];
export const CHANNEL = idOf('e') as ChannelId;
export const CATEGORY = idOf('f');

const CHANNEL_BITS = DEFAULT_EVERYONE_PERMISSIONS;

export class RankedTown extends CommunityFixture {
  constructor() {
    super(true);
    this.write(owner, EDITION.role, this.ids.everyone, serializeEveryone(DEFAULT_EVERYONE_PERMISSIONS));
    this.role(ADMIN, '1', CHANNEL_BITS | P.MANAGE_ROLES | P.MANAGE_CHANNELS | P.BAN | P.KICK | P.PIN_MESSAGES);
    this.role(MODERATOR, '2', CHANNEL_BITS | P.MANAGE_ROLES | P.KICK);
    this.role(HELPER, '3', P.KICK);
    this.role(PAINTER, '4', 0n);
    this.grant(admin, ADMIN);
    this.grant(moderator, MODERATOR);
    this.grant(helper, HELPER);
    this.write(owner, EDITION.channel, CHANNEL, '{"name":"square","private":false}');
    this.write(owner, EDITION.category, CATEGORY, '{"name":"Town","position":"5"}');
  }

  private role(roleId: Hex64, rank: string, permissions: bigint): void {
    const role = { roleId, name: `role ${rank}`, rank, permissions, color: 0 };
    this.write(owner, EDITION.role, roleId, serializeRoleV2(role));
  }

  grant(member: Pubkey, ...roleIds: Hex64[]): void {
    this.write(owner, EDITION.grant, this.ids.grant(member), serializeGrant({ member, roleIds }));
  }

  fold(): ControlState {
    return foldControlState(this.editions, this.communityId, owner, nowMs());
  }

  editBy(actor: Pubkey): RankedEdit {
    return { state: this.fold(), communityId: this.communityId, actor };
  }
}
