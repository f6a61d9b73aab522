// A group's members and their roles, as published by its relay.
import type { Rumor } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey, type RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { isVelkRelayInfo, type RelayInfo } from '#src/core/relay/relay-info.ts';
import { perObject } from '#src/community/protocol/editions/per-object.ts';
import type { GroupAdmin, GroupRole, RelayGroupState } from '../types.ts';
import type { IsGroupAdmin } from './deleted-events.ts';
import { GROUP_ADMINS_KIND, GROUP_MEMBERS_KIND, GROUP_ROLES_KIND } from './group-kinds.ts';
import { newestBy } from './newest-by.ts';
import { relayKeyOf } from './relay-key.ts';
import { parseGroupMetadata } from './relay-group.ts';

export const GROUP_STATE_KINDS = [
  GROUP_METADATA_KIND,
  GROUP_ADMINS_KIND,
  GROUP_MEMBERS_KIND,
  GROUP_ROLES_KIND,
] as const;

/** Uses the newest event of each kind. If the relay's key is known, remove events by others first. */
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

/**
 * Reads who may delete others' messages with an ordinary deletion. Only lists signed by the relay count. In workspaces
 * nobody may.
 */
export function adminsIn(events: readonly Rumor[], info: RelayInfo | undefined): IsGroupAdmin {
  const relayKey = isVelkRelayInfo(info) ? undefined : relayKeyOf(info);
  const lists = events.filter(({ kind, pubkey }) => kind === GROUP_ADMINS_KIND && pubkey === relayKey);
  if (lists.length === 0) return () => false;
  const newest = newestBy(lists, ({ tags }) => tagValue(tags, 'd'));
  const admins = new Map([...newest].map(([id, list]) => [id, new Set<string>(parseGroupAdmins(list).map(pubkeyOf))]));
  return (pubkey, groupId = '') => admins.get(groupId)?.has(pubkey) === true;
}

const pubkeyOf = ({ pubkey }: GroupAdmin): Pubkey => pubkey;

const parseGroupAdmins = (event: Rumor): GroupAdmin[] =>
  peopleOf(event, GROUP_ADMINS_KIND).map(([pubkey, roles]) => ({ pubkey, roles }));

/** Memoised by event, because several parts of a page need the members and there can be very many. */
const parseGroupMembers = perObject((event: Rumor): readonly Pubkey[] =>
  peopleOf(event, GROUP_MEMBERS_KIND).map(([pubkey]) => pubkey),
);

/** The role is the last field: relays put other values before it, such as a name. */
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

/** All users in an event of the expected kind, with their other fields. */
const peopleOf = ({ kind, tags }: Rumor, expected: number): [Pubkey, string[]][] =>
  kind === expected
    ? tags.flatMap(([name, key, ...fields]): [Pubkey, string[]][] => {
        const pubkey = name === 'p' ? parsePubkey(key) : undefined;
        return pubkey ? [[pubkey, fields.filter(Boolean)]] : [];
      })
    : [];
