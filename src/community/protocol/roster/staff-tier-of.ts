import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Roster } from '../types.ts';
import { memberHasPermission, memberPermissions } from './member-permissions.ts';
import { PERMISSIONS, hasStaffPermission } from './permissions.ts';

export type StaffTier = 'admin' | 'moderator';

/** By what the member may do. Each message shows it; what it takes to hand out tiers stands in `staff-tiers.ts`. */
export function staffTierOf(roster: Roster, member: Pubkey): StaffTier | undefined {
  if (memberHasPermission(roster, member, PERMISSIONS.MANAGE_ROLES)) return 'admin';
  return hasStaffPermission(memberPermissions(roster, member)) ? 'moderator' : undefined;
}
