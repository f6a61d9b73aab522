import { expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { PermissionOverwrite, Role, Roster, TenureEntry } from '../types.ts';
import { channelPermissions, everyoneCanSend } from './channel-permissions.ts';
import { mayWriteChannelSync, mayWriteOverwrite } from './may-write-overwrite.ts';
import { hasChannelScopedPermission, hasCommunityPermission, isCommunityManager } from './member-permissions.ts';
import { canActOnMember, canSetNickname, outranks } from './outranks.ts';
import { ALL_PERMISSIONS, DEFAULT_EVERYONE_PERMISSIONS, LOWEST_POSITION, PERMISSIONS as P } from './permissions.ts';
import { assignableStaffTiers, defaultStaffRoleTemplate, newRolePositionFor, staffTierByGrant } from './staff-tiers.ts';
import { staffTierOf } from './staff-tier-of.ts';

const id = (char: string) => char.repeat(64);
const owner = id('0') as Pubkey;
const admin = id('1') as Pubkey;
const mod = id('2') as Pubkey;
const mod2 = id('3') as Pubkey;
const guest = id('4') as Pubkey;
const channel = id('c') as ChannelId;
const category = id('d');

const role = (roleId: string, position: number, permissions: bigint, more: Partial<Role> = {}): Role => ({
  roleId,
  name: roleId,
  position,
  permissions,
  scope: { kind: 'server' },
  color: 0,
  ...more,
});
const ADMIN_BITS = P.MANAGE_ROLES | P.BAN | P.KICK | P.MANAGE_CHANNELS | P.SEND_MESSAGES | P.VIEW_CHANNEL;
const legacy: Roster = {
  roles: [
    role('admin', 1, ADMIN_BITS, { name: 'Admin' }),
    role('mod', 2, P.KICK | P.MENTION_EVERYONE, { name: 'Moderator' }),
    role('room', 3, P.MANAGE_MESSAGES, { scope: { kind: 'channel', channelId: channel } }),
  ],
  grants: [
    { member: admin, roleIds: ['gone', 'admin'] },
    { member: mod, roleIds: ['mod'] },
    { member: mod2, roleIds: ['room', 'mod'] },
  ],
};
const ranked: Roster = { ...legacy, everyone: DEFAULT_EVERYONE_PERMISSIONS };

test.each([
  ['allows the owner for any member', owner, guest, P.BAN, true],
  ['forbids the owner for the owner’s own account', owner, owner, P.BAN, false],
  ['forbids an admin for the owner', admin, owner, P.BAN, false],
  ['allows a higher-ranked member with the permission', admin, mod, P.BAN | P.KICK, true],
  ['forbids a higher-ranked member without the permission', mod, guest, P.BAN, false],
  ['forbids a member of equal rank', mod, mod2, P.KICK, false],
  ['forbids a lower-ranked member', mod, admin, P.KICK, false],
  ['forbids members without roles for each other', guest, id('5') as Pubkey, P.VIEW_CHANNEL, false],
])('canActOnMember %s', (_, actor, target, bits, may) => {
  expect(canActOnMember(ranked, actor, owner, target, bits)).toBe(may);
});

test('@everyone gives permissions but no rank', () => {
  expect(hasCommunityPermission(ranked, guest, owner, P.SEND_MESSAGES)).toBe(true);
  expect(hasCommunityPermission(legacy, guest, owner, P.SEND_MESSAGES)).toBe(false);
  expect(outranks(ranked, guest, owner, id('5') as Pubkey)).toBe(false);
  expect([admin, mod, guest].map((member) => isCommunityManager(ranked, member, owner))).toEqual([true, false, false]);
  expect(hasChannelScopedPermission(legacy, mod2, owner, channel, P.MANAGE_MESSAGES | P.KICK)).toBe(true);
  expect(hasChannelScopedPermission(legacy, mod2, owner, id('e') as ChannelId, P.MANAGE_MESSAGES)).toBe(false);
});

test.each([
  ['allows members their own nickname without ranked roles', legacy, guest, guest, true],
  ['allows members their own nickname with the permission', ranked, guest, guest, true],
  ['forbids members their own nickname without the permission', { ...ranked, everyone: 0n }, guest, guest, false],
  ['forbids an admin without the permission for other members', ranked, admin, guest, false],
  ['allows the owner for other members', ranked, owner, guest, true],
])('canSetNickname %s', (_, roster, actor, target, may) => {
  expect(canSetNickname(roster, actor, owner, target)).toBe(may);
});

const at = (target: PermissionOverwrite['target'], allow: bigint, deny: bigint, scope: string = channel) =>
  ({ scope, target, allow, deny }) satisfies PermissionOverwrite;
const everyone = { kind: 'everyone' } as const;
const modRole = { kind: 'role', id: 'mod' } as const;
const theMod = { kind: 'member', id: mod } as const;
const SEND = P.SEND_MESSAGES;
const VIEW = P.VIEW_CHANNEL;

test.each<[string, Partial<Roster>, boolean, { send: boolean; view: boolean }]>([
  ['@everyone permissions apply without overwrites', {}, false, { send: true, view: true }],
  [
    'an overwrite for @everyone denies sending',
    { overwrites: [at(everyone, 0n, SEND)] },
    false,
    { send: false, view: true },
  ],
  [
    'a role’s overwrite overrides the one for @everyone',
    { overwrites: [at(everyone, 0n, VIEW), at(modRole, VIEW, 0n)] },
    false,
    { send: true, view: true },
  ],
  [
    'a member’s overwrite overrides the one for a role',
    { overwrites: [at(modRole, SEND, 0n), at(theMod, 0n, SEND)] },
    false,
    { send: false, view: true },
  ],
  [
    'a member who cannot view the channel has no permissions',
    { overwrites: [at(theMod, SEND, VIEW)] },
    false,
    { send: false, view: false },
  ],
  [
    'an overwrite for @everyone does not open a private channel',
    { overwrites: [at(everyone, VIEW, 0n)] },
    true,
    { send: false, view: false },
  ],
  [
    'an overwrite for a role opens a private channel',
    { overwrites: [at(modRole, VIEW, 0n)] },
    true,
    { send: true, view: true },
  ],
  [
    'a private channel’s creator needs the permission to manage channels',
    { creators: new Map([[channel, mod]]) },
    true,
    { send: false, view: false },
  ],
  [
    'a synced channel uses the overwrites of its category',
    { syncs: new Map([[channel, category]]), overwrites: [at(everyone, 0n, VIEW), at(everyone, 0n, SEND, category)] },
    false,
    { send: false, view: true },
  ],
])('channelPermissions: %s', (_, changes, isPrivate, { send, view }) => {
  const bits = channelPermissions({ ...ranked, ...changes }, owner, mod, channel, isPrivate);
  expect({ send: (bits & SEND) !== 0n, view: (bits & VIEW) !== 0n }).toEqual({ send, view });
  expect(view || bits === 0n).toBe(true);
});

test('channelPermissions covers the owner, a private channel’s creator and a given list of roles', () => {
  const roster = {
    ...ranked,
    creators: new Map([[channel, admin]]),
    overwrites: [at({ kind: 'member', id: owner }, 0n, VIEW)],
  };
  expect(channelPermissions(roster, owner, owner, channel, true)).toBe(ALL_PERMISSIONS);
  expect(channelPermissions(roster, owner, admin, channel, true) & VIEW).toBe(VIEW);
  expect(channelPermissions(roster, owner, guest, channel, false, ['mod']) & P.KICK).toBe(P.KICK);
});

test('everyoneCanSend follows the channel’s overwrite for @everyone', () => {
  expect(everyoneCanSend({ ...legacy, overwrites: [at(everyone, 0n, SEND)] }, channel)).toBe(true);
  expect(everyoneCanSend(ranked, channel)).toBe(true);
  expect(everyoneCanSend({ ...ranked, overwrites: [at(everyone, 0n, SEND)] }, channel)).toBe(false);
});

const HASH = id('f');
const tenureOf = (member: Pubkey, entry: Partial<TenureEntry>) =>
  new Map([[member, [{ position: 1, bits: P.MANAGE_ROLES | SEND, heads: new Set([HASH]), ...entry }]]]);

test.each([
  ['allows the owner for a role', owner, at(modRole, SEND, 0n), {}, true],
  ['forbids the owner for a deleted role', owner, at({ kind: 'role', id: 'gone' }, SEND, 0n), {}, false],
  ['forbids an admin for the owner', admin, at({ kind: 'member', id: owner }, SEND, 0n), {}, false],
  ['forbids the owner for a banned member', owner, at(theMod, SEND, 0n), { banned: [mod] }, false],
  ['allows an admin for a lower role', admin, at(modRole, SEND, 0n), {}, true],
  ['forbids an admin for the admin’s own role', admin, at({ kind: 'role', id: 'admin' }, SEND, 0n), {}, false],
  ['forbids an admin with permissions that the admin lacks', admin, at(modRole, 0n, P.VIDEO), {}, false],
  ['forbids a moderator', mod, at(everyone, SEND, 0n), {}, false],
  ['forbids a banned admin', admin, at(modRole, SEND, 0n), { banned: [admin] }, false],
  [
    'allows a banned admin if tenure covers the edition',
    admin,
    at(modRole, SEND, 0n),
    { banned: [admin], tenure: tenureOf(admin, {}) },
    true,
  ],
  [
    'allows a former admin if tenure covers the edition',
    guest,
    at(modRole, SEND, 0n),
    { tenure: tenureOf(guest, {}) },
    true,
  ],
  [
    'forbids a former admin if tenure covers only another edition',
    guest,
    at(modRole, SEND, 0n),
    { tenure: tenureOf(guest, { heads: new Set(['x']) }) },
    false,
  ],
  [
    'forbids a former admin whose tenure does not outrank the target',
    guest,
    at(modRole, SEND, 0n),
    { tenure: tenureOf(guest, { position: 2 }) },
    false,
  ],
])(
  'mayWriteOverwrite %s',
  (_, author, overwrite, more: { banned?: Pubkey[]; tenure?: ReturnType<typeof tenureOf> }, may) => {
    expect(mayWriteOverwrite(ranked, owner, new Set(more.banned), more.tenure, overwrite, author, HASH)).toBe(may);
  },
);

test.each([
  ['allows the owner', owner, [at(modRole, P.VIDEO, 0n)], true],
  ['allows an admin if there are no overwrites', admin, [], true],
  [
    'forbids an admin if a given scope has permissions that the admin lacks',
    admin,
    [at(modRole, P.VIDEO, 0n, category)],
    false,
  ],
  [
    'allows an admin if only another scope has permissions that the admin lacks',
    admin,
    [at(modRole, P.VIDEO, 0n, id('e'))],
    true,
  ],
  ['allows an admin if an overwrite targets a deleted role', admin, [at({ kind: 'role', id: 'gone' }, SEND, 0n)], true],
  [
    'forbids an admin if an overwrite targets a member of the same rank',
    admin,
    [at({ kind: 'member', id: admin }, SEND, 0n)],
    false,
  ],
  ['forbids a moderator', mod, [], false],
])('mayWriteChannelSync %s', (_, author, overwrites, may) => {
  expect(mayWriteChannelSync({ ...ranked, overwrites }, owner, author, [channel, category], () => 0n)).toBe(may);
});

const crowd = (roles: readonly Role[]) => [
  ...roles,
  ...Array.from({ length: 98 }, (_, n) => role(`r${n}`, 50 + n, 0n)),
];
const onlyAdmins: Roster = { ...ranked, roles: ranked.roles.filter(({ roleId }) => roleId !== 'mod'), grants: [] };

test.each<[string, Roster, Pubkey, Pubkey, readonly (string | null)[]]>([
  ['the owner can make a guest admin or moderator', ranked, owner, guest, ['admin', 'moderator']],
  ['the owner can promote or demote a moderator', ranked, owner, mod, ['admin', null]],
  ['an admin can make a guest moderator', ranked, admin, guest, ['moderator']],
  ['an admin cannot change the admin’s own tier', ranked, admin, admin, []],
  ['a moderator cannot assign a tier', ranked, mod, guest, []],
  ['an admin cannot assign a tier to the owner', ranked, admin, owner, []],
  ['an admin can make a guest moderator without ranked roles', legacy, admin, guest, ['moderator']],
  ['the owner can demote an admin without ranked roles', legacy, owner, admin, ['moderator', null]],
  [
    'a missing Moderator role is offered if the roster has room for it',
    onlyAdmins,
    owner,
    guest,
    ['admin', 'moderator'],
  ],
  [
    'a missing Moderator role is not offered if the roster is full',
    { ...onlyAdmins, roles: crowd(onlyAdmins.roles) },
    owner,
    guest,
    ['admin'],
  ],
])('assignableStaffTiers: %s', (_, roster, actor, target, tiers) => {
  expect(assignableStaffTiers(roster, actor, owner, target)).toEqual(tiers);
});

test('staffTierOf depends on permissions, staffTierByGrant on role names', () => {
  const crier: Roster = {
    roles: [role('crier', 4, P.MENTION_EVERYONE)],
    grants: [{ member: guest, roleIds: ['crier'] }],
  };
  expect(staffTierOf(crier, guest)).toBeUndefined();
  expect([admin, mod, guest].map((member) => staffTierOf(legacy, member))).toEqual(['admin', 'moderator', undefined]);
  expect([admin, mod2, guest].map((member) => staffTierByGrant(legacy, member))).toEqual([
    'admin',
    'moderator',
    undefined,
  ]);
  expect(defaultStaffRoleTemplate('admin').permissions & P.VIEW_AUDIT_LOG).toBe(0n);
});

test.each([
  ['the owner of an empty roster', undefined, owner, 1],
  ['the owner', legacy, owner, 4],
  ['an admin', legacy, admin, 4],
  ['a member without roles', legacy, guest, undefined],
])('newRolePositionFor %s', (_, roster, actor, position) => {
  expect(newRolePositionFor(roster, actor, owner)).toBe(position);
});

test('hasCommunityPermission sees roles that are added to the roster later', () => {
  const roles: Role[] = [];
  const grants = [{ member: mod, roleIds: ['late'] }];
  const growing: Roster = { roles, grants };
  expect(hasCommunityPermission(growing, mod, owner, P.KICK)).toBe(false);
  roles.push(role('late', LOWEST_POSITION, P.KICK));
  expect(hasCommunityPermission(growing, mod, owner, P.KICK)).toBe(true);
});
