// A role is mentioned by its name in the text and its id in a tag, so that neither a renamed role nor a mere name counts.
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { hasCommunityPermission, memberRoles } from '../roster/member-permissions.ts';
import { PERMISSIONS, holdsAll } from '../roster/permissions.ts';
import type { Hex64, Role, Roster } from '../types.ts';

const MAX_ROLE_MENTIONS = 16;

export interface NamedRole {
  readonly id: Hex64;
  readonly name: string;
}

/** `anyone`: every member may mention it. */
export type MentionableRole = NamedRole & { readonly anyone: boolean };

export function roleMentionIds(tags: readonly (readonly string[])[]): Hex64[] {
  const ids = tags.flatMap(([name, id]) => (name === 'role' && isHex64(id) ? [id] : []));
  return [...new Set(ids)].slice(0, MAX_ROLE_MENTIONS);
}

/** Tags for the roles that the text names, as far as the author picked them. */
export function buildRoleMentionTags(
  content: string,
  roles: readonly NamedRole[],
  allowedIds: ReadonlySet<Hex64>,
): string[][] {
  return roles
    .filter(({ id, name }) => allowedIds.has(id) && content.includes(`@${name}`))
    .slice(0, MAX_ROLE_MENTIONS)
    .map(({ id }) => ['role', id]);
}

/** The member's own roles, as `mentionsMyRole` takes them. */
export function mentionableRolesOf(roster: Roster, member: Pubkey): MentionableRole[] {
  const mayAll = holdsAll(roster.everyone ?? 0n, PERMISSIONS.MENTION_EVERYONE);
  return memberRoles(roster, member).map((role) => ({ ...named(role), anyone: mayAll || role.mentionable === true }));
}

/** The roles that the author of a message may mention. */
export function rolesMentionableBy(roster: Roster, author: Pubkey, owner: Pubkey): NamedRole[] {
  const mayAll = hasCommunityPermission(roster, author, owner, PERMISSIONS.MENTION_EVERYONE);
  return roster.roles.filter(({ mentionable }) => mayAll || mentionable).map(named);
}

const named = ({ roleId, name }: Role): NamedRole => ({ id: roleId, name });

/** The members whose @everyone reaches everyone. */
export function everyoneMentioners(roster: Roster, owner: Pubkey): Pubkey[] {
  const granted = roster.grants
    .map(({ member }) => member)
    .filter((member) => hasCommunityPermission(roster, member, owner, PERMISSIONS.MENTION_EVERYONE));
  return [...new Set([owner, ...granted])].sort();
}

/** `mayMentionAll`: the author may mention everyone, and with that every role. */
export function mentionsMyRole(
  content: string,
  tags: readonly (readonly string[])[],
  myRoles: readonly MentionableRole[],
  mayMentionAll: boolean,
): boolean {
  if (myRoles.length === 0) return false;
  const mentioned = roleMentionIds(tags);
  return myRoles.some(
    ({ id, name, anyone }) =>
      mentioned.includes(id) && name !== '' && content.includes(`@${name}`) && (anyone || mayMentionAll),
  );
}
