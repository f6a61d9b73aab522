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
  ['the owner on anyone', owner, guest, P.BAN, true],
  ['the owner on itself', owner, owner, P.BAN, false],
  ['anyone on the owner', admin, owner, P.BAN, false],
  ['a higher member with the right', admin, mod, P.BAN | P.KICK, true],
  ['a higher member without the right', mod, guest, P.BAN, false],
  ['an equal member', mod, mod2, P.KICK, false],
  ['a lower member', mod, admin, P.KICK, false],
  ['members without roles on each other', guest, id('5') as Pubkey, P.VIEW_CHANNEL, false],
])('canActOnMember: %s', (_, actor, target, bits, may) => {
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
  ['oneself without ranked roles', legacy, guest, guest, true],
  ['oneself with the right', ranked, guest, guest, true],
  ['oneself without it', { ...ranked, everyone: 0n }, guest, guest, false],
  ['another without the right', ranked, admin, guest, false],
  ['another as the owner', ranked, owner, guest, true],
])('canSetNickname: %s', (_, roster, actor, target, may) => {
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
  ['@everyone as it is', {}, false, { send: true, view: true }],
  ['a deny for everyone', { overwrites: [at(everyone, 0n, SEND)] }, false, { send: false, view: true }],
  [
    'a role over everyone',
    { overwrites: [at(everyone, 0n, VIEW), at(modRole, VIEW, 0n)] },
    false,
    { send: true, view: true },
  ],
  [
    'the member over its role',
    { overwrites: [at(modRole, SEND, 0n), at(theMod, 0n, SEND)] },
    false,
    { send: false, view: true },
  ],
  ['nothing without sight', { overwrites: [at(theMod, SEND, VIEW)] }, false, { send: false, view: false }],
  ['a private channel', { overwrites: [at(everyone, VIEW, 0n)] }, true, { send: false, view: false }],
  ['a private channel with the role let in', { overwrites: [at(modRole, VIEW, 0n)] }, true, { send: true, view: true }],
  [
    'a private channel of its own, without managing channels',
    { creators: new Map([[channel, mod]]) },
    true,
    { send: false, view: false },
  ],
  [
    'the overwrites of its category',
    { syncs: new Map([[channel, category]]), overwrites: [at(everyone, 0n, VIEW), at(everyone, 0n, SEND, category)] },
    false,
    { send: false, view: true },
  ],
])('channelPermissions: %s', (_, changes, isPrivate, { send, view }) => {
  const bits = channelPermissions({ ...ranked, ...changes }, owner, mod, channel, isPrivate);
  expect({ send: (bits & SEND) !== 0n, view: (bits & VIEW) !== 0n }).toEqual({ send, view });
  expect(view || bits === 0n).toBe(true);
});

test('the owner, the maker of a private channel and a list of roles', () => {
  const roster = {
    ...ranked,
    creators: new Map([[channel, admin]]),
    overwrites: [at({ kind: 'member', id: owner }, 0n, VIEW)],
  };
  expect(channelPermissions(roster, owner, owner, channel, true)).toBe(ALL_PERMISSIONS);
  expect(channelPermissions(roster, owner, admin, channel, true) & VIEW).toBe(VIEW);
  expect(channelPermissions(roster, owner, guest, channel, false, ['mod']) & P.KICK).toBe(P.KICK);
});

test('everyoneCanSend follows the overwrite for everyone', () => {
  expect(everyoneCanSend({ ...legacy, overwrites: [at(everyone, 0n, SEND)] }, channel)).toBe(true);
  expect(everyoneCanSend(ranked, channel)).toBe(true);
  expect(everyoneCanSend({ ...ranked, overwrites: [at(everyone, 0n, SEND)] }, channel)).toBe(false);
});

const HASH = id('f');
const tenureOf = (member: Pubkey, entry: Partial<TenureEntry>) =>
  new Map([[member, [{ position: 1, bits: P.MANAGE_ROLES | SEND, heads: new Set([HASH]), ...entry }]]]);

test.each([
  ['the owner on a role', owner, at(modRole, SEND, 0n), {}, true],
  ['the owner on a role that is gone', owner, at({ kind: 'role', id: 'gone' }, SEND, 0n), {}, false],
  ['on the owner', admin, at({ kind: 'member', id: owner }, SEND, 0n), {}, false],
  ['on a banned member', owner, at(theMod, SEND, 0n), { banned: [mod] }, false],
  ['an admin on a role below', admin, at(modRole, SEND, 0n), {}, true],
  ['an admin on its own role', admin, at({ kind: 'role', id: 'admin' }, SEND, 0n), {}, false],
  ['an admin with bits that it lacks', admin, at(modRole, 0n, P.VIDEO), {}, false],
  ['a moderator', mod, at(everyone, SEND, 0n), {}, false],
  ['a banned admin', admin, at(modRole, SEND, 0n), { banned: [admin] }, false],
  [
    'a banned admin whose edition was vouched for',
    admin,
    at(modRole, SEND, 0n),
    { banned: [admin], tenure: tenureOf(admin, {}) },
    true,
  ],
  ['a former admin with tenure', guest, at(modRole, SEND, 0n), { tenure: tenureOf(guest, {}) }, true],
  [
    'tenure for another edition',
    guest,
    at(modRole, SEND, 0n),
    { tenure: tenureOf(guest, { heads: new Set(['x']) }) },
    false,
  ],
  ['tenure below the target', guest, at(modRole, SEND, 0n), { tenure: tenureOf(guest, { position: 2 }) }, false],
])(
  'mayWriteOverwrite: %s',
  (_, author, overwrite, more: { banned?: Pubkey[]; tenure?: ReturnType<typeof tenureOf> }, may) => {
    expect(mayWriteOverwrite(ranked, owner, new Set(more.banned), more.tenure, overwrite, author, HASH)).toBe(may);
  },
);

test.each([
  ['the owner', owner, [at(modRole, P.VIDEO, 0n)], true],
  ['an admin, no overwrites', admin, [], true],
  ['an admin, bits that it lacks in a scope', admin, [at(modRole, P.VIDEO, 0n, category)], false],
  ['an admin, bits that it lacks elsewhere', admin, [at(modRole, P.VIDEO, 0n, id('e'))], true],
  ['an admin, an overwrite of a role that is gone', admin, [at({ kind: 'role', id: 'gone' }, SEND, 0n)], true],
  ['an admin, an overwrite above it', admin, [at({ kind: 'member', id: admin }, SEND, 0n)], false],
  ['a moderator', mod, [], false],
])('mayWriteChannelSync: %s', (_, author, overwrites, may) => {
  expect(mayWriteChannelSync({ ...ranked, overwrites }, owner, author, [channel, category], () => 0n)).toBe(may);
});

const crowd = (roles: readonly Role[]) => [
  ...roles,
  ...Array.from({ length: 98 }, (_, n) => role(`r${n}`, 50 + n, 0n)),
];
const onlyAdmins: Roster = { ...ranked, roles: ranked.roles.filter(({ roleId }) => roleId !== 'mod'), grants: [] };

test.each<[string, Roster, Pubkey, Pubkey, readonly (string | null)[]]>([
  ['the owner for a guest', ranked, owner, guest, ['admin', 'moderator']],
  ['the owner for a moderator', ranked, owner, mod, ['admin', null]],
  ['an admin for a guest', ranked, admin, guest, ['moderator']],
  ['an admin for itself', ranked, admin, admin, []],
  ['a moderator for a guest', ranked, mod, guest, []],
  ['anyone for the owner', ranked, admin, owner, []],
  ['an admin for a guest, without ranked roles', legacy, admin, guest, ['moderator']],
  ['the owner for an admin, without ranked roles', legacy, owner, admin, ['moderator', null]],
  ['no Moderator role and room for one', onlyAdmins, owner, guest, ['admin', 'moderator']],
  ['no Moderator role and no room', { ...onlyAdmins, roles: crowd(onlyAdmins.roles) }, owner, guest, ['admin']],
])('assignableStaffTiers: %s', (_, roster, actor, target, tiers) => {
  expect(assignableStaffTiers(roster, actor, owner, target)).toEqual(tiers);
});

test('staff by what members may do, and by what they were named', () => {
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

test('a roster that a fold is still filling is read as it stands', () => {
  const roles: Role[] = [];
  const grants = [{ member: mod, roleIds: ['late'] }];
  const growing: Roster = { roles, grants };
  expect(hasCommunityPermission(growing, mod, owner, P.KICK)).toBe(false);
  roles.push(role('late', LOWEST_POSITION, P.KICK));
  expect(hasCommunityPermission(growing, mod, owner, P.KICK)).toBe(true);
});
