// Changes which roles members have, in communities with and without ranked roles.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildRoleV1Edition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { canActAtPosition, canActOnMember } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import {
  DEFAULT_STAFF_ROLE_NAMES,
  defaultAdminRole,
  defaultModeratorRole,
} from '#src/community/protocol/roster/staff-tiers.ts';
import type { StaffTier } from '#src/community/protocol/roster/staff-tier-of.ts';
import type { Hex64, Role } from '#src/community/protocol/types.ts';
import { newestControlState } from '../../community-access.ts';
import { checkRoleV1Save } from '../ranked/check-role-v1-save.ts';
import { checkMemberRoles, grantedRoleIds, planSetStaffTier, type StaffTierPlan } from '../ranked/plan-member-roles.ts';
import { newEntityId, type RankedEdit } from '../ranked/ranked-edit.ts';
import { tenureRefusedMessage } from '../tenure/plan-tenure-write.ts';
import { changeRights } from '../upholding/uphold-moderation.ts';
import { withGrant, withRole } from '../upholding/with-change.ts';
import { grantEdition } from './ranked-edits.ts';
import { basisOf, type EditAccess, type EditBasis, planSeals, publishEditions, readWhole } from './run-edit.ts';

const TEXTS = messageDescriptorMap({
  dontOutrank: { id: 'useRoles.dontOutrank', defaultMessage: "You don't outrank this member." },
  onlyOwnerGrantsAdmin: { id: 'useRoles.onlyOwnerGrantsAdmin', defaultMessage: 'Only the owner can grant Admin.' },
  cantGrantAtRank: { id: 'useRoles.cantGrantAtRank', defaultMessage: "You can't grant a role at this rank." },
});

/** Saves a role of a community without ranked roles. */
export async function saveLegacyRole(access: EditAccess, role: Role): Promise<Hex64> {
  const preview = (edit: EditBasis) => withRole(edit.state, checkRoleV1Save(edit, role));
  return changeRights(access, preview, async () => {
    const edit = await readStored(access);
    const saved = checkRoleV1Save(edit, role);
    await publishEditions(access, [legacyRoleEdition(edit, saved)]);
    return saved.roleId;
  });
}

export interface MemberRolesChange {
  readonly member: Pubkey;
  /** Receives the member's latest roles, since others may have changed them in the meantime. */
  readonly change: (held: readonly Hex64[]) => readonly Hex64[];
}

export const setMemberRoles = (access: EditAccess, { change, member }: MemberRolesChange): Promise<void> =>
  changeGrant(access, member, (edit) => ({
    view: edit.state,
    roleIds: checkMemberRoles(edit, member, change(grantedRoleIds(edit.state, member))),
  }));

/** Makes the member an admin or moderator, or removes them from the staff. */
export const setStaffTier = (
  access: EditAccess,
  { member, tier }: { readonly member: Pubkey; readonly tier?: StaffTier },
): Promise<void> =>
  changeGrant(access, member, (edit) =>
    edit.state.rankedRoster ? planSetStaffTier(edit, member, tier) : planLegacyTier(edit, member, tier),
  );

const readStored = async (access: EditAccess): Promise<EditBasis> =>
  basisOf(access, await newestControlState(access.community));

async function changeGrant(
  access: EditAccess,
  member: Pubkey,
  plan: (edit: RankedEdit) => StaffTierPlan,
): Promise<void> {
  const preview = (edit: EditBasis) => {
    const { roleIds, view } = plan(edit);
    return withGrant(view, { member, roleIds });
  };
  await changeRights(access, preview, () => publishGrant(access, member, plan));
}

async function publishGrant(
  access: EditAccess,
  member: Pubkey,
  plan: (edit: RankedEdit) => StaffTierPlan,
): Promise<void> {
  let edit = await readStored(access);
  let { create, roleIds, view } = plan(edit);
  const isDemotion = grantedRoleIds(edit.state, member).some((roleId) => !roleIds.includes(roleId));
  const mustSeal = isDemotion && edit.state.rankedRoster === true;
  if (mustSeal) {
    edit = await readWhole(access).catch(() => {
      throw new Error(tenureRefusedMessage());
    });
    ({ create, roleIds, view } = plan(edit));
  }
  // Built before anything is published, because it fails if this device lacks the key that managers get.
  const grant = await grantEdition(access, { ...edit, state: view }, { member, roleIds });
  const seals = mustSeal ? planSeals(edit, [member]) : [];
  await publishEditions(access, [...seals, ...(create ? [create.rumor] : []), grant]);
}

function planLegacyTier(edit: RankedEdit, member: Pubkey, tier: StaffTier | undefined): StaffTierPlan {
  const { actor, state } = edit;
  const { ownerHex, roster } = state;
  const { MANAGE_ROLES } = PERMISSIONS;
  if (!canActOnMember(roster, actor, ownerHex, member, MANAGE_ROLES)) throw new Error(translate(TEXTS.dontOutrank));
  const fresh = tier && (tier === 'admin' ? defaultAdminRole : defaultModeratorRole)(newEntityId());
  if (fresh && !canActAtPosition(roster, actor, ownerHex, fresh.position, MANAGE_ROLES)) {
    throw new Error(translate(tier === 'admin' ? TEXTS.onlyOwnerGrantsAdmin : TEXTS.cantGrantAtRank));
  }
  const roleNamed = (name: string) => roster.roles.find((role) => role.name === name);
  const existing = tier && roleNamed(DEFAULT_STAFF_ROLE_NAMES[tier]);
  const role = existing ?? fresh;
  const staffIds = Object.values(DEFAULT_STAFF_ROLE_NAMES).map((name) => roleNamed(name)?.roleId);
  const others = grantedRoleIds(state, member).filter((roleId) => !staffIds.includes(roleId));
  const create = fresh && !existing ? { role: fresh, rumor: legacyRoleEdition(edit, fresh) } : undefined;
  return {
    ...(create && { create }),
    view: create ? { ...state, roster: { ...roster, roles: [...roster.roles, create.role] } } : state,
    roleIds: [...others, ...(role ? [role.roleId] : [])],
  };
}

const legacyRoleEdition = ({ actor, communityId, state }: RankedEdit, role: Role) =>
  buildRoleV1Edition(role, nextEditionFields(state, communityId, actor, role.roleId));
