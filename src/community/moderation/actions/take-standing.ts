// Removes the roles of kicked and banned members, while their earlier decisions stay in force.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type EditAccess, publishEditions, readQuickly } from '#src/community/admin/roles/edits/run-edit.ts';
import { grantedRoleIds } from '#src/community/admin/roles/ranked/plan-member-roles.ts';
import { planTenureWrite } from '#src/community/admin/roles/tenure/plan-tenure-write.ts';
import { buildGrantEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { hiddenGrants } from '#src/community/protocol/fold/hidden-grants.ts';
import { grantEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { loadControlEditions } from '#src/community/sync/control/load-control-editions.ts';
import { mayStripRoles } from './moderation-access.ts';

/** Limits how long a silent relay can delay the removal of roles. */
const LONGEST_READ_MS = 15_000;

/**
 * Vouches for the members' editions as far as possible. Never rejects, so that removing a member doesn't depend on it.
 * Resolves to the latest state with their roles.
 */
export async function sealStanding(
  access: EditAccess,
  state: ControlState,
  members: readonly Pubkey[],
): Promise<ControlState> {
  const deciding = members.filter((member) => grantedRoleIds(state, member).length > 0);
  if (!state.rankedRoster || deciding.length === 0) return state;
  const whole = await readQuickly(access, LONGEST_READ_MS).catch(() => undefined);
  if (!whole?.served) return state;
  const plans = deciding.map((member) => planTenureWrite(whole, member, { force: true, served: whole.served }));
  await publishEditions(
    access,
    plans.flatMap((plan) => (plan.kind === 'write' ? plan.rumor : [])),
  );
  return whole.state;
}

/** Whether the member has roles that the actor may remove. */
export const holdsRolesToTake = (state: ControlState, actor: Pubkey, member: Pubkey): boolean =>
  grantedRoleIds(state, member).length > 0 && mayStripRoles(state, actor, member);

/** Whether the member has roles that the actor may not remove. With them, people count as members even after a kick. */
export const keepsRoles = (state: ControlState, actor: Pubkey, member: Pubkey): boolean =>
  grantedRoleIds(state, member).length > 0 && !mayStripRoles(state, actor, member);

/** `state` must still include the member's roles. */
export async function stripRoles(access: EditAccess, state: ControlState, member: Pubkey): Promise<void> {
  if (holdsRolesToTake(state, access.user.pubkey, member)) await takeRoles(access, state, member);
}

/** For members who are already banned. The community's state hides their roles, so this looks up their last grant. */
export async function stripHiddenRoles(access: EditAccess, state: ControlState, member: Pubkey): Promise<void> {
  const { id, idHex } = access.community;
  const entity = bytesToHex(grantEntityId(id, parseHex32(member)));
  const [latest] = hiddenGrants(state, await loadControlEditions(idHex), id, [member]);
  const heads = new Map(state.heads);
  if (latest) heads.set(entity, { version: latest.version, hash: latest.selfHash });
  await takeRoles(access, { ...state, heads }, member);
}

async function takeRoles(access: EditAccess, state: ControlState, member: Pubkey): Promise<void> {
  const { community, user } = access;
  const entity = grantEntityId(community.id, parseHex32(member));
  const fields = nextEditionFields(state, community.id, user.pubkey, entity);
  await publishEditions(access, [buildGrantEdition(community.id, { member, roleIds: [] }, fields)]);
}
