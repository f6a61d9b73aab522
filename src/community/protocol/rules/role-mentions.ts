// Determines who may mention which roles, and whether the user is mentioned.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { roleMentionIds, type NamedRole } from '#src/chat/timeline/fold/role-mention-tags.ts';
import { hasCommunityPermission, memberRoles } from '../roster/member-permissions.ts';
import { PERMISSIONS, holdsAll } from '../roster/permissions.ts';
import type { Role, Roster } from '../types.ts';

/** `anyone`: whether every member may mention it. */
export type MentionableRole = NamedRole & { readonly anyone: boolean };

/** The member's own roles, in the form that `mentionsMyRole` needs. */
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

/** The members who may mention @everyone. */
export function everyoneMentioners(roster: Roster, owner: Pubkey): Pubkey[] {
  const granted = roster.grants
    .map(({ member }) => member)
    .filter((member) => hasCommunityPermission(roster, member, owner, PERMISSIONS.MENTION_EVERYONE));
  return [...new Set([owner, ...granted])].sort();
}

/** `mayMentionAll`: whether the author may mention everyone, and therefore every role. */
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
