import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Roster } from '../types.ts';
import { memberHasPermission, memberPermissions } from './member-permissions.ts';
import { PERMISSIONS, hasStaffPermission } from './permissions.ts';

export type StaffTier = 'admin' | 'moderator';

/** Based on permissions, because every message needs it. The rules for assigning tiers are in `staff-tiers.ts`. */
export function staffTierOf(roster: Roster, member: Pubkey): StaffTier | undefined {
  if (memberHasPermission(roster, member, PERMISSIONS.MANAGE_ROLES)) return 'admin';
  return hasStaffPermission(memberPermissions(roster, member)) ? 'moderator' : undefined;
}
