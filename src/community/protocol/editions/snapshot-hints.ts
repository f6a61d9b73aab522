import type { Pubkey } from '#src/core/contracts/ids.ts';
import { memberHasPermission } from '../roster/member-permissions.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { ControlSnapshotHints, ControlState, Roster } from '../types.ts';

/** Kept from one fold to the next, for entities whose editions are missing then. */
export function controlSnapshotHints(
  state: ControlState | undefined,
  previous?: ControlSnapshotHints,
): ControlSnapshotHints | undefined {
  if (!state) return undefined;
  const { banned, categories, channels, ledgerContents, roster } = state;
  const { everyone, legacyChannels, overwrites, syncs } = roster;
  const banMarks: Record<Pubkey, number> = { ...previous?.banMarks };
  for (const [member, secs] of state.bannedAt) banMarks[member] = Math.max(secs, banMarks[member] ?? 0);
  return {
    ...(Object.keys(banMarks).length > 0 && { banMarks }),
    ...(channels.size > 0 && { channels: [...channels.values()] }),
    ...(categories && categories.size > 0 && { categories: [...categories.values()] }),
    ...(everyone !== undefined && { everyone }),
    ...(legacyChannels && { legacyChannels }),
    banned,
    ...(overwrites && { overwrites }),
    ...(syncs && { syncs: Object.fromEntries(syncs) }),
    ...(ledgerContents && ledgerContents.size > 0 && { writers: Object.fromEntries(ledgerContents) }),
    ...rosterHints(roster),
  };
}

function rosterHints(roster: Roster): Required<Pick<ControlSnapshotHints, 'roleIds' | 'grantees' | 'roleManagers'>> {
  const grantees = [...new Set(roster.grants.map(({ member }) => member))].sort();
  return {
    roleIds: [...new Set(roster.roles.map(({ roleId }) => roleId))].sort(),
    grantees,
    roleManagers: grantees.filter((member) => memberHasPermission(roster, member, PERMISSIONS.MANAGE_ROLES)),
  };
}
