import { EDITION } from '../kinds.ts';
import { memberHasPermission } from '../roster/member-permissions.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { ControlSnapshotHints, ControlState, Roster } from '../types.ts';

/** What the next fold gets for entities whose editions are missing then. */
export function controlSnapshotHints(state: ControlState | undefined): ControlSnapshotHints | undefined {
  if (!state) return undefined;
  const { banned, bannedAt, categories, channels, heads, ledgerContents, roster } = state;
  const { everyone, legacyChannels, overwrites, syncs } = roster;
  const tenures = [...heads].flatMap(([entity, { vsk }]) => (vsk === EDITION.tenure ? entity : []));
  return {
    ...(bannedAt.size > 0 && { banMarks: Object.fromEntries(bannedAt) }),
    ...(channels.size > 0 && { channels: [...channels.values()] }),
    ...(categories && categories.size > 0 && { categories: [...categories.values()] }),
    ...(everyone !== undefined && { everyone }),
    ...(legacyChannels && { legacyChannels }),
    banned,
    ...(overwrites && { overwrites }),
    ...(syncs && { syncs: Object.fromEntries(syncs) }),
    ...(ledgerContents && ledgerContents.size > 0 && { writers: Object.fromEntries(ledgerContents) }),
    ...rosterHints(roster),
    ...(tenures.length > 0 && { tenures }),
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
