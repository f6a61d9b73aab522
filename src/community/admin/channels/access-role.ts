// In communities without ranked roles, each private channel has a role that gives access to it.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildRoleV1Edition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { MAX_ROLES } from '#src/community/protocol/roster/role-index.ts';
import { newRolePositionFor } from '#src/community/protocol/roster/staff-tiers.ts';
import type { ControlState, Hex64, Role, StreamRumor } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';

const TEXTS = messageDescriptorMap({
  noRank: {
    id: 'useCommunityActions.noRankForAccessRole',
    defaultMessage: "You don't hold a rank that can create this channel's access role.",
  },
  roleLimit: {
    id: 'useCommunityActions.roleLimit',
    defaultMessage: 'This community is at its 100-role limit; delete a role first.',
  },
  nameRequired: { id: 'useCommunityActions.roleNameRequired', defaultMessage: 'Role name is required.' },
});
const NAME_CHARACTERS = 64;

/** Resolves to the new role's id. */
export async function mintAccessRole(
  { community, pool, user }: CommunityAccess,
  { channelIdHex, name: text }: { readonly channelIdHex: ChannelId; readonly name: string },
): Promise<Hex64> {
  const name = text.trim();
  if (!name) throw new Error(translate(TEXTS.nameRequired));
  return runSerialByKey(community.idHex, async () => {
    const state = await newestControlState(community);
    const { edition, roleId } = planAccessRole(state, community.id, user.pubkey, channelIdHex, name);
    await publishControlEdition(pool, community, user.signer, edition);
    return roleId;
  });
}

export function planAccessRole(
  state: ControlState,
  communityId: Uint8Array,
  actor: Pubkey,
  channelId: ChannelId,
  name: string,
): { readonly roleId: Hex64; readonly edition: StreamRumor } {
  const { ownerHex, roster } = state;
  const position = newRolePositionFor(roster, actor, ownerHex);
  if (position === undefined) throw new Error(translate(TEXTS.noRank));
  if (roster.roles.length >= MAX_ROLES) throw new Error(translate(TEXTS.roleLimit));
  const role: Role = {
    roleId: bytesToHex(randomKey32()),
    name: Array.from(name).slice(0, NAME_CHARACTERS).join(''),
    position,
    permissions: 0n,
    scope: { kind: 'channel', channelId },
    color: 0,
  };
  const fields = nextEditionFields(state, communityId, actor, role.roleId);
  return { roleId: role.roleId, edition: buildRoleV1Edition(role, fields) };
}
