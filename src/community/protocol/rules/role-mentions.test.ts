import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { PERMISSIONS as P } from '../roster/permissions.ts';
import type { Role, Roster } from '../types.ts';
import { buildRoleMentionTags, roleMentionIds } from '#src/chat/timeline/fold/role-mention-tags.ts';
import { everyoneMentioners, mentionableRolesOf, mentionsMyRole, rolesMentionableBy } from './role-mentions.ts';

const id = (char: string) => char.repeat(64);
const [owner, crier, guest] = [id('0'), id('1'), id('2')] as [Pubkey, Pubkey, Pubkey];
const role = (roleId: string, name: string, more: Partial<Role> = {}): Role => ({
  roleId,
  name,
  position: 1,
  permissions: 0n,
  scope: { kind: 'server' },
  color: 0,
  ...more,
});
const roster: Roster = {
  roles: [
    role(id('a'), 'Crew', { mentionable: true }),
    role(id('b'), 'Captains'),
    role(id('c'), 'Crier', { permissions: P.MENTION_EVERYONE }),
  ],
  grants: [
    { member: crier, roleIds: [id('c')] },
    { member: guest, roleIds: [id('a'), id('b')] },
  ],
};

test.each([
  ['is true for a mentionable role', 'hi @Crew', id('a'), roster, false, true],
  ['is false for a role name without its tag', 'hi @Crew', id('b'), roster, false, false],
  ['is false for a tag without the role name', 'hi Crew', id('a'), roster, false, false],
  ['is false for a role that is not mentionable', 'hi @Captains', id('b'), roster, false, false],
  ['is true for any role if the author may mention everyone', 'hi @Captains', id('b'), roster, true, true],
  [
    'is true for any role if all members may mention everyone',
    'hi @Captains',
    id('b'),
    { ...roster, everyone: P.MENTION_EVERYONE },
    false,
    true,
  ],
])('mentionsMyRole %s', (_, text, tagged, community, mayMentionAll, mentioned) => {
  expect(mentionsMyRole(text, [['role', tagged]], mentionableRolesOf(community, guest), mayMentionAll)).toBe(mentioned);
});

test('buildRoleMentionTags writes at most 16 roles, and roleMentionIds drops duplicates', () => {
  const many = Array.from({ length: 20 }, (_, n) => ({ id: n.toString(16).padStart(64, '0'), name: 'x' }));
  const allowed = new Set(many.slice(1).map((entry) => entry.id));
  const tags = buildRoleMentionTags('@x', many, allowed);
  expect(tags).toEqual(many.slice(1, 17).map((entry) => ['role', entry.id]));
  expect(roleMentionIds([['role', 'x'], ...tags, ...tags, ['role', id('f')]])).toEqual(
    tags.map(([, roleId]) => roleId),
  );
});

test('rolesMentionableBy returns all roles only to members who may mention everyone', () => {
  expect(rolesMentionableBy(roster, guest, owner)).toEqual([{ id: id('a'), name: 'Crew' }]);
  expect(rolesMentionableBy(roster, crier, owner)).toHaveLength(3);
  expect(everyoneMentioners(roster, owner)).toEqual([owner, crier]);
});
