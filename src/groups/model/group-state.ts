// Who belongs to a group and what they are there, as its relay says.
import type { Rumor } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey, type RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { perObject } from '#src/community/protocol/editions/per-object.ts';
import type { GroupAdmin, GroupRole, RelayGroupState } from '../types.ts';
import { GROUP_ADMINS_KIND, GROUP_MEMBERS_KIND, GROUP_ROLES_KIND } from './group-kinds.ts';
import { newestBy } from './newest-by.ts';
import { parseGroupMetadata } from './relay-group.ts';

export const GROUP_STATE_KINDS = [
  GROUP_METADATA_KIND,
  GROUP_ADMINS_KIND,
  GROUP_MEMBERS_KIND,
  GROUP_ROLES_KIND,
] as const;

/** The newest event of each kind counts. Whoever knows the relay's key leaves out all others first. */
export function foldGroupState(events: readonly Rumor[], relay: RelayUrl): RelayGroupState {
  const newest = newestBy(events, ({ kind }) => kind);
  const [metadata, admins, members, roles] = GROUP_STATE_KINDS.map((kind) => newest.get(kind));
  return {
    group: metadata && parseGroupMetadata(metadata, relay),
    admins: admins ? parseGroupAdmins(admins) : [],
    members: members ? parseGroupMembers(members) : [],
    memberRoles: members ? parseGroupMemberRoles(members) : new Map(),
    roles: roles ? parseGroupRoles(roles) : [],
  };
}

const parseGroupAdmins = (event: Rumor): GroupAdmin[] =>
  peopleOf(event, GROUP_ADMINS_KIND).map(([pubkey, roles]) => ({ pubkey, roles }));

/** Several parts of a page ask for the members, and there can be very many. */
const parseGroupMembers = perObject((event: Rumor): readonly Pubkey[] =>
  peopleOf(event, GROUP_MEMBERS_KIND).map(([pubkey]) => pubkey),
);

/** Relays put other things before the role, such as a name. */
const parseGroupMemberRoles = perObject(
  (event: Rumor): ReadonlyMap<Pubkey, string> =>
    new Map(
      peopleOf(event, GROUP_MEMBERS_KIND).flatMap(([pubkey, fields]) => {
        const role = fields.at(-1);
        return role ? [[pubkey, role]] : [];
      }),
    ),
);

const parseGroupRoles = ({ kind, tags }: Rumor): GroupRole[] =>
  kind === GROUP_ROLES_KIND
    ? tags.flatMap(([tag, name, description = '']) => (tag === 'role' && name ? [{ name, description }] : []))
    : [];

/** Everybody whom an event of this kind names, with what else it says of them. */
const peopleOf = ({ kind, tags }: Rumor, expected: number): [Pubkey, string[]][] =>
  kind === expected
    ? tags.flatMap(([name, key, ...fields]): [Pubkey, string[]][] => {
        const pubkey = name === 'p' ? parsePubkey(key) : undefined;
        return pubkey ? [[pubkey, fields.filter(Boolean)]] : [];
      })
    : [];
