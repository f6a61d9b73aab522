import 'fake-indexeddb/auto';
import { beforeEach, expect, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { bytesToHex } from '@noble/hashes/utils.js';
import { buildBanListEdition, buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { memberPermissions } from '#src/community/protocol/roster/member-permissions.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import { defaultStaffRoleTemplate, staffTierByGrant } from '#src/community/protocol/roster/staff-tiers.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { foldControlFromStore } from '#src/community/sync/control/fold-control.ts';
import { openOwnerDevice, type OwnerDevice } from '#src/community/sync/control/owner-device.fixture.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { rankedRolesInOrder } from '../ranked/role-order.ts';
import { openStaffKeyWrap } from '../staff-key/wrap-staff-key.ts';
import { saveLegacyRole, setMemberRoles, setStaffTier } from './member-roles.ts';
import { activateRankedRoles, createRole, deleteRole, editRole, moveRole, reorderRoles } from './ranked-edits.ts';
import type { EditAccess } from './run-edit.ts';

const [owner, ana, ben, cleo] = [newMember(), newMember(), newMember(), newMember()];

let device: OwnerDevice;
let access: EditAccess;
let counts: { planned: number; published: number };

const accessOf = ({ pubkey, sk }: typeof owner, community: Community = device.community): EditAccess => ({
  pool: device.pool,
  user: { method: 'nsec', pubkey, signer: new SecretKeySigner(sk) },
  community,
  progress: {
    planned: (count) => void (counts.planned += count),
    published: () => void (counts.published += 1),
  },
});
const fold = () => foldControlFromStore(device.community);
const activate = () => activateRankedRoles(access, { everyone: DEFAULT_EVERYONE_PERMISSIONS });
const fieldsOf = (name: string, permissions = 0n) => ({ name, permissions, color: 0 });

async function nameChannel(as: EditAccess, id: Uint8Array, name: string): Promise<void> {
  const fields = nextEditionFields(await fold(), as.community.id, as.user.pubkey, id);
  const edition = buildChannelEdition(id, { name, private: false }, fields);
  await publishControlEdition(as.pool, as.community, as.user.signer, edition);
}

beforeEach(async () => {
  counts = { planned: 0, published: 0 };
  device = await openOwnerDevice(owner.pubkey);
  access = accessOf(owner);
  return device.close;
});

test('activateRankedRoles continues where it was interrupted', async () => {
  const ids = [randomKey32(), randomKey32(), randomKey32()];
  for (const id of ids) await nameChannel(access, id, bytesToHex(id).slice(0, 4));
  let accepted = 0;
  const refuseEvents = () => (accepted++ < 2 ? undefined : 'blocked: enough');
  device.relays[0].script({ refuseEvents });
  device.relays[1].script({ refuseEvents: 'blocked: enough' });
  await expect(activate()).rejects.toThrow('blocked: enough');
  for (const relay of device.relays) relay.script({ refuseEvents: () => undefined });
  const first = counts.published;
  counts = { planned: 0, published: 0 };
  expect(await activate()).toEqual([]);
  expect([first, counts]).toEqual([2, { planned: 2, published: 2 }]);
  const { channels, rankedRoster } = await fold();
  expect([rankedRoster, [...channels.values()].every(({ metadata }) => metadata.position)]).toEqual([true, true]);
  await expect(activate()).rejects.toThrow('already uses ranked roles');
});

test('changes that a member has made stay valid after the member’s role is edited or deleted', async () => {
  await activate();
  const admin = await createRole(access, { template: 'admin', ...defaultStaffRoleTemplate('admin') });
  const painter = await createRole(access, fieldsOf('Painter'));
  const gardener = await createRole(access, fieldsOf('Gardener', P.MANAGE_CHANNELS));
  expect(await reorderRoles(access, { ordered: [admin, gardener, painter] })).toBe(1);
  expect(rankedRolesInOrder(await fold()).map(({ name }) => name)).toEqual(['Admin', 'Gardener', 'Painter']);

  await setMemberRoles(access, { member: ana.pubkey, change: () => [gardener, painter] });
  const channel = randomKey32();
  await nameChannel(accessOf(ana), channel, 'beds');
  const nameNow = async () => (await fold()).channels.get(bytesToHex(channel))?.name;
  await editRole(access, { roleId: gardener, fields: fieldsOf('Gardener') });
  expect([memberPermissions((await fold()).roster, ana.pubkey) & P.MANAGE_CHANNELS, await nameNow()]).toEqual([
    0n,
    'beds',
  ]);
  await nameChannel(accessOf(ana), channel, 'mine');
  expect(await nameNow()).toBe('beds');
  await deleteRole(access, { roleId: gardener });
  await setMemberRoles(access, { member: ana.pubkey, change: () => [] });
  expect([(await fold()).roster.grants, await nameNow()]).toEqual([[], 'beds']);
});

test('changes that take rights away reject while no relay can be read; other changes still work', async () => {
  await activate();
  const [first, second] = [await createRole(access, fieldsOf('a', P.BAN)), await createRole(access, fieldsOf('b'))];
  await setMemberRoles(access, { member: ana.pubkey, change: () => [first] });
  for (const relay of device.relays) relay.script({ closeRequests: 'error: busy' });
  const before = device.relays[0].events.length;
  const refused = "couldn't be read in full";
  await expect(deleteRole(access, { roleId: first })).rejects.toThrow(refused);
  await expect(editRole(access, { roleId: first, fields: fieldsOf('a') })).rejects.toThrow(refused);
  await expect(moveRole(access, { roleId: first, index: 1 })).rejects.toThrow(refused);
  await expect(setMemberRoles(access, { member: ana.pubkey, change: () => [] })).rejects.toThrow(
    'This would undo decisions',
  );
  expect(device.relays[0].events).toHaveLength(before);
  await moveRole(access, { roleId: second, index: 0 });
  expect(rankedRolesInOrder(await fold()).map(({ name }) => name)).toEqual(['b', 'a']);
});

test.each([
  ['ranked', true],
  ['older', false],
])('a new moderator of a %s community gets the staff key, and other members do not', async (_, isRanked) => {
  if (isRanked) await activate();
  await setStaffTier(access, { member: ana.pubkey, tier: 'moderator' });
  const { roster } = await fold();
  expect(staffTierByGrant(roster, ana.pubkey)).toBe('moderator');
  const wrap = roster.grants.find(({ member }) => member === ana.pubkey)?.controlWrap;
  const open = ({ sk }: typeof ana) =>
    openStaffKeyWrap(device.community, wrap!, owner.pubkey, new SecretKeySigner(sk).nip44);
  expect([await open(ana), await open(ben)]).toEqual([device.community.controlRoot, undefined]);

  const { controlRoot: _root, ...lacking } = device.community;
  const sent = device.relays[0].events.length;
  const promotion = setStaffTier(accessOf(owner, lacking), { member: ben.pubkey, tier: 'admin' });
  await expect(promotion).rejects.toThrow("This device doesn't have the staff's key yet");
  expect(device.relays[0].events).toHaveLength(sent);
  await setStaffTier(access, { member: ana.pubkey });
  expect(staffTierByGrant((await fold()).roster, ana.pubkey)).toBeUndefined();
});

test('without ranked roles, a new role is the lowest, and only higher members can change it', async () => {
  const role = { name: ' Diver ', position: 1, permissions: P.KICK, scope: { kind: 'server' }, color: 0 } as const;
  await setStaffTier(access, { member: ana.pubkey, tier: 'admin' });
  const roleId = bytesToHex(randomKey32());
  await saveLegacyRole(access, { ...role, roleId });
  const saved = (await fold()).roster.roles.find((known) => known.roleId === roleId)!;
  expect([saved.name, saved.position]).toEqual(['Diver', 2]);
  const refusals: [EditAccess, typeof saved, string][] = [
    [accessOf(ben), saved, 'needs the Manage roles permission'],
    [accessOf(ana), { ...saved, position: 1 }, 'to a place beneath your own'],
    [accessOf(ana), { ...saved, permissions: P.SPEAK }, "permissions you don't hold"],
    [access, { ...saved, scope: { kind: 'channel', channelId: roleId } }, "channel can't be changed"],
  ];
  for (const [as, change, reason] of refusals) await expect(saveLegacyRole(as, change)).rejects.toThrow(reason);
  await saveLegacyRole(accessOf(ana), { ...saved, name: 'Swimmer' });
  expect((await fold()).roster.roles.map(({ name }) => name).sort()).toEqual(['Admin', 'Swimmer']);
  await expect(setStaffTier(accessOf(ana), { member: ben.pubkey, tier: 'admin' })).rejects.toThrow('Only the owner');
});

test.each([
  ['ranked', true, 'This would undo decisions'],
  ['older', false, 'would end a ban'],
])('in a %s community, members who may not ban cannot end bans by changing roles', async (_, isRanked, refused) => {
  if (isRanked) await activate();
  const addRole = (name: string, permissions = 0n): Promise<string> => {
    const role = { ...fieldsOf(name, permissions), position: 1, scope: { kind: 'server' } } as const;
    if (isRanked) return createRole(access, role);
    return saveLegacyRole(access, { ...role, roleId: bytesToHex(randomKey32()) });
  };
  const [manager, guard, guest] = [
    await addRole('Manager', P.MANAGE_ROLES),
    await addRole('Guard', P.BAN),
    await addRole('Guest'),
  ];
  await setMemberRoles(access, { member: ana.pubkey, change: () => [manager] });
  await setMemberRoles(access, { member: ben.pubkey, change: () => [guard] });
  const { community, pool } = device;
  const fields = nextEditionFields(await fold(), community.id, ben.pubkey, banListEntityId(community.id));
  const bans = buildBanListEdition(community.id, [cleo.pubkey], fields);
  await publishControlEdition(pool, community, new SecretKeySigner(ben.sk), bans);

  const give = (member: typeof ana, ...roles: string[]) =>
    setMemberRoles(accessOf(ana), { member: member.pubkey, change: () => roles });
  const sent = device.relays[0].events.length;
  await expect(give(cleo, guard)).rejects.toThrow('would end a ban');
  await expect(give(ben)).rejects.toThrow(refused);
  expect(device.relays[0].events).toHaveLength(sent);
  await give(cleo, guest);
  await give(ben, guard, guest);
  expect([...(await fold()).banned]).toEqual([cleo.pubkey]);
});
