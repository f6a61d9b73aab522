// All changes to roles, permissions and categories of communities with ranked roles. Each reads what it needs, plans
// its editions and publishes them. Rejects with a message for the user.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { buildGrantEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { findRole, rolesIncludeManager } from '#src/community/protocol/roster/member-permissions.ts';
import type { StaffTier } from '#src/community/protocol/roster/staff-tier-of.ts';
import type { ControlState, Grant, Hex64, PermissionOverwrite, StreamRumor } from '#src/community/protocol/types.ts';
import { newestControlState } from '../../community-access.ts';
import { applyPublishedEditions } from '../ranked/apply-published-editions.ts';
import {
  planCreateCategory,
  planDeleteCategory,
  planMoveCategory,
  planRenameCategory,
} from '../ranked/plan-categories.ts';
import { planSetOverwrite, planSetSync } from '../ranked/plan-channel-permissions.ts';
import { planMoveRole, planRoleReorder, type RoleMove } from '../ranked/plan-move-role.ts';
import {
  losesPermissions,
  planCreateRole,
  planDeleteRole,
  planEditRole,
  planSetEveryone,
  type RoleFields,
} from '../ranked/plan-roles.ts';
import { idsOf, type RankedEdit } from '../ranked/ranked-edit.ts';
import { requireRole, staffRoleIndex } from '../ranked/role-order.ts';
import { staffKeyWrapFor } from '../staff-key/wrap-staff-key.ts';
import {
  rankedSwitchJournalOf,
  rankedSwitchJournalReady,
  resumeRankedSwitch,
  startRankedSwitch,
} from '../switch/ranked-switch.ts';
import { changeRights } from '../upholding/uphold-moderation.ts';
import { withMoves, withoutRole, withRole } from '../upholding/with-change.ts';
import {
  type EditAccess,
  type EditBasis,
  foldWith,
  planSeals,
  publishEditions,
  readQuickly,
  readWhole,
  runEdit,
} from './run-edit.ts';

/** `template`: the staff tier of the role, which determines its position. */
export const createRole = (
  access: EditAccess,
  { template, ...fields }: RoleFields & { readonly template?: StaffTier },
): Promise<Hex64> =>
  runEdit(access, async () => {
    const edit = await readQuickly(access);
    const index = template && staffRoleIndex(edit.state, edit.actor, template);
    const { role, rumor } = planCreateRole(edit, fields, index);
    await publishEditions(access, [rumor]);
    return role.roleId;
  });

export async function editRole(
  access: EditAccess,
  { fields, roleId }: { readonly roleId: Hex64; readonly fields: RoleFields },
): Promise<void> {
  const preview = ({ state }: EditBasis) =>
    withRole(state, { ...requireRole(state, roleId), permissions: fields.permissions });
  await changeRights(access, preview, async () => {
    const known = await newestControlState(access.community).catch(() => undefined);
    const role = known && findRole(known.roster, roleId);
    const isReduced = role !== undefined && losesPermissions(role, fields.permissions);
    const edit = isReduced ? await readWhole(access) : await readQuickly(access);
    const { holders, reduces, rumor } = planEditRole(edit, roleId, fields);
    await publishEditions(access, [...(reduces ? planSeals(edit, holders) : []), rumor]);
  });
}

export async function deleteRole(access: EditAccess, { roleId }: { readonly roleId: Hex64 }): Promise<void> {
  const preview = ({ state }: EditBasis) => withoutRole(state, roleId);
  await changeRights(access, preview, async () => {
    const edit = await readWhole(access);
    const { holders, rumor } = planDeleteRole(edit, roleId);
    await publishEditions(access, [...planSeals(edit, holders), rumor]);
  });
}

export async function moveRole(access: EditAccess, move: RoleMove): Promise<void> {
  const preview = (edit: EditBasis) => withMoves(edit, [move]);
  await changeRights(access, preview, async () => {
    const { editions } = await planMove(access, await readQuickly(access), move);
    await publishEditions(access, editions);
  });
}

/** Resolves to the number of roles that were moved. */
export async function reorderRoles(
  access: EditAccess,
  { ordered }: { readonly ordered: readonly Hex64[] },
): Promise<number> {
  const preview = (edit: EditBasis) => withMoves(edit, planRoleReorder(edit.state, ordered));
  return changeRights(access, preview, async () => {
    let edit = await readQuickly(access);
    const moves = planRoleReorder(edit.state, ordered);
    const planned: StreamRumor[] = [];
    for (const move of moves) {
      const { editions, state } = await planMove(access, edit, move);
      planned.push(...editions);
      edit = { ...edit, state };
    }
    await publishEditions(access, planned);
    return moves.length;
  });
}

/** Resolves to the editions to publish, and to the state after them. */
async function planMove(
  access: EditAccess,
  edit: EditBasis,
  { index, roleId }: RoleMove,
): Promise<{ readonly editions: readonly StreamRumor[]; readonly state: ControlState }> {
  const { holders, lowers, rank, resign, rumor } = planMoveRole(edit, roleId, index);
  const editions = lowers ? [...planSeals(edit, holders)] : [];
  for (const grant of resign) editions.push(await grantEdition(access, edit, grant));
  editions.push(rumor);
  return { editions, state: applyPublishedEditions(edit.state, editions, { roleId, rank }) };
}

/** A member's grant, including the control key if the roles make them a manager. */
export async function grantEdition(
  { community, user }: EditAccess,
  { actor, communityId, state }: RankedEdit,
  { member, roleIds }: Pick<Grant, 'member' | 'roleIds'>,
): Promise<StreamRumor> {
  const isManager = rolesIncludeManager(state.roster, roleIds);
  const controlWrap = await staffKeyWrapFor(community, isManager, user.signer.nip44, member);
  const fields = nextEditionFields(state, communityId, actor, idsOf({ communityId }).grant(member));
  return buildGrantEdition(communityId, { member, roleIds, ...(controlWrap && { controlWrap }) }, fields);
}

type Plan = (edit: EditBasis, heldPrivateIds: ReadonlySet<Hex64>) => readonly StreamRumor[];

const heldPrivateIds = ({ community }: EditAccess): ReadonlySet<Hex64> =>
  new Set(community.privateChannels.map(({ id }) => bytesToHex(id)));

const publishQuickly = async (access: EditAccess, plan: Plan): Promise<void> =>
  publishEditions(access, plan(await readQuickly(access), heldPrivateIds(access)));

/** For changes after which all members' editions stay valid. */
const editQuickly = (access: EditAccess, plan: Plan): Promise<void> =>
  runEdit(access, () => publishQuickly(access, plan));

/** Like `editQuickly`, for changes of what members may do in channels. */
function changeRules(access: EditAccess, plan: Plan): Promise<void> {
  const preview = (edit: EditBasis) => foldWith(access, edit, plan(edit, heldPrivateIds(access)));
  return changeRights(access, preview, () => publishQuickly(access, plan));
}

export const setEveryone = (access: EditAccess, { permissions }: { readonly permissions: bigint }): Promise<void> =>
  changeRules(access, (edit) => [planSetEveryone(edit, permissions)]);

export const setOverwrite = (access: EditAccess, overwrite: PermissionOverwrite): Promise<void> =>
  setOverwrites(access, [overwrite]);

/** Changes either all of them or none. */
export const setOverwrites = (access: EditAccess, overwrites: readonly PermissionOverwrite[]): Promise<void> =>
  changeRules(access, (edit, held) => overwrites.map((overwrite) => planSetOverwrite(edit, held, overwrite)));

export const setSync = (
  access: EditAccess,
  { category, channelIdHex }: { readonly channelIdHex: ChannelId; readonly category?: Hex64 },
): Promise<void> => changeRules(access, (edit, held) => [planSetSync(edit, held, channelIdHex, category)]);

/**
 * Syncs channels with a category's permissions, or ends that without `category`. Changes either all of them or none.
 */
export const syncChannels = (
  access: EditAccess,
  { category, channelIds }: { readonly channelIds: readonly ChannelId[]; readonly category?: Hex64 },
): Promise<void> =>
  changeRules(access, (edit, held) => channelIds.map((channelId) => planSetSync(edit, held, channelId, category)));

export const createCategory = (access: EditAccess, { name }: { readonly name: string }): Promise<Hex64> =>
  runEdit(access, async () => {
    const { idHex, rumor } = planCreateCategory(await readQuickly(access), name);
    await publishEditions(access, [rumor]);
    return idHex;
  });

export const renameCategory = (
  access: EditAccess,
  { idHex, name }: { readonly idHex: Hex64; readonly name: string },
): Promise<void> => editQuickly(access, (edit) => [planRenameCategory(edit, idHex, name)]);

export const moveCategory = (
  access: EditAccess,
  { idHex, index }: { readonly idHex: Hex64; readonly index: number },
): Promise<void> => editQuickly(access, (edit) => planMoveCategory(edit, idHex, index));

export const deleteCategory = (access: EditAccess, { idHex }: { readonly idHex: Hex64 }): Promise<void> =>
  editQuickly(access, (edit) => [planDeleteCategory(edit, idHex)]);

/**
 * Switches the community to ranked roles, or completes an unfinished switch. Resolves to the private channels that
 * couldn't be converted because this account lacks their keys.
 */
export const activateRankedRoles = (
  access: EditAccess,
  { everyone }: { readonly everyone: bigint },
): Promise<readonly ChannelId[]> =>
  runEdit(access, async () => {
    const { community, progress, user } = access;
    await rankedSwitchJournalReady();
    if (rankedSwitchJournalOf(user.pubkey, community.idHex).length > 0) {
      await resumeRankedSwitch(access, progress);
      return [];
    }
    const { state } = await readWhole(access);
    return startRankedSwitch(access, state, everyone, progress);
  });
