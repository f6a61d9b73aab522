import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Roster } from '../types.ts';
import { memberHasPermission, memberPermissions } from './member-permissions.ts';
import { hasStaffPermission, PERMISSIONS } from './permissions.ts';
import type { StaffTier } from './staff-tiers.ts';

/** The tier by what the member may do. */
export function staffTierOf(roster: Roster, member: Pubkey): StaffTier | undefined {
  if (memberHasPermission(roster, member, PERMISSIONS.MANAGE_ROLES)) return 'admin';
  return hasStaffPermission(memberPermissions(roster, member)) ? 'moderator' : undefined;
}
