// Permissions in a community, checked on the devices of several members. The tests call the functions behind the UI.
import { hexToBytes } from '@noble/hashes/utils.js';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { EntityIds } from '#src/community/protocol/editions/entity-ids-of.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import {
  ALL_PERMISSIONS,
  DEFAULT_EVERYONE_PERMISSIONS,
  PERMISSIONS as P,
} from '#src/community/protocol/roster/permissions.ts';
import { serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import { openBrowser } from '../support/open-browser.ts';
import { on, openMemberDevice } from '../support/member-devices.ts';
import { startNetworkWithTools } from '../support/network-with-tools.ts';

/**
 * Every test gets its own network, because roles and bans would carry over. The browser is shared
 * by all tests.
 */
let network: Awaited<ReturnType<typeof startNetworkWithTools>>;
let browser: Browser;

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  network = await startNetworkWithTools();
  // Vitest runs the function returned here after the test, so no separate `afterEach` is needed.
  return () => network.close();
});

const openDevice = (name: string) => openMemberDevice(browser, network.info, name);
/**
 * An unknown name throws here, at once, instead of passing an undefined key on to a device.
 */
const keyOf = (name: string) => network.info.members.find((member) => member.name === name)!.pubkey as Pubkey;

/** The community's roster as this device knows it, by names. */
const rosterOn = (device: Page) =>
  on(
    device,
    ({ state: { banned, metadata, roster } }) => ({
      roles: roster.roles.toSorted((a, b) => (a.rank! < b.rank! ? -1 : 1)).map(({ name }) => name),
      grants: Object.fromEntries(roster.grants.map(({ member, roleIds }) => [member, roleIds])),
      permissions: Object.fromEntries(roster.roles.map(({ name, permissions }) => [name, permissions])),
      banned: [...banned],
      community: metadata?.name,
    }),
    undefined,
  );

test('all devices enforce permissions, also against forged events', async () => {
  const owner = await openDevice('owner');
  const [ines, tomas] = await Promise.all([openDevice('ines'), openDevice('tomas')]);
  const [ownerKey, inesKey, tomasKey, aliceKey] = [keyOf('owner'), keyOf('ines'), keyOf('tomas'), keyOf('alice')];
  // The permissions are bits of a bigint, joined with `|`. Managing channels is left out, and the
  // refused role 'Spy' below depends on that.
  const wardenBits = DEFAULT_EVERYONE_PERMISSIONS | P.MANAGE_ROLES | P.KICK | P.BAN | P.MODERATE_MEMBERS;

  // Creates, sorts and assigns roles.
  const createRole = (device: Page, name: string, permissions: bigint) =>
    on(device, ({ ranked }, fields) => ranked.createRole(fields), { name, permissions, color: 0 });
  const painter = await createRole(owner, 'Painter', 0n);
  const warden = await createRole(owner, 'Warden', wardenBits);
  // Index 0 belongs to the Organisers, so 1 puts the Warden directly beneath them and above the
  // Painter. The refusals below follow from this order.
  await on(owner, ({ ranked }, roleId) => ranked.moveRole({ roleId, index: 1 }), warden);
  // `change` ignores the roles the member has and returns the given list, so this replaces all of
  // them. An empty list takes every role away.
  const giveRoles = (device: Page, member: Pubkey, roleIds: string[]) =>
    on(device, ({ roles }, given) => roles.setMemberRoles({ ...given, change: () => given.roleIds }), {
      member,
      roleIds,
    });
  await giveRoles(owner, inesKey, [warden]);
  // Ines acts from her own device, which has to know her new role first. Otherwise it would refuse
  // what she is allowed to do.
  await expect.poll(async () => (await rosterOn(ines)).grants[inesKey]).toEqual([warden]);
  await expect.poll(async () => (await rosterOn(ines)).roles).toEqual(['Organisers', 'Warden', 'Painter']);

  // With her role, she also received the key for staff entries.
  await expect.poll(() => on(ines, ({ community }) => community.controlRoot !== undefined, undefined)).toBe(true);
  // The Painter is beneath her Warden role, so she may give it away. The Warden role itself isn't
  // beneath her own, so the next call must fail. Tomas is then a Painter, whose role has no
  // permissions.
  await giveRoles(ines, tomasKey, [painter]);
  await expect(giveRoles(ines, tomasKey, [warden])).rejects.toThrow("isn't beneath your own role");
  await expect(createRole(ines, 'Spy', P.MANAGE_CHANNELS)).rejects.toThrow("permissions you don't hold");
  await expect(createRole(tomas, 'Spy', 0n)).rejects.toThrow('needs the Manage roles permission');

  // She publishes changes that her own device would refuse. Her next valid change arrives after them, so they have been
  // processed by then.
  const before = await rosterOn(owner);
  // Alice's first role is taken as the one of the Organisers, which stands above the Warden. Ines
  // will try to give it to herself.
  const organisers = before.grants[aliceKey]?.[0] ?? '';
  const ids = new EntityIds(hexToBytes(network.info.communityId));
  // Each entry has the type of edition, the id of the entity it replaces, and the new content. She
  // gives herself the higher role, turns her own role into one with all permissions at the top,
  // and bans the owner and Alice.
  const forgeries = [
    [EDITION.grant, ids.grant(inesKey), serializeGrant({ member: inesKey, roleIds: [organisers, warden] })],
    [
      EDITION.role,
      warden,
      serializeRoleV2({ roleId: warden, name: 'Queen', rank: '1', permissions: ALL_PERMISSIONS, color: 0 }),
    ],
    [EDITION.banList, ids.banList, JSON.stringify([ownerKey, aliceKey])],
  ] as const;
  // Her device doesn't refuse this call, but the owner's device must not accept the new name. It
  // is compared below along with the rest of the roster.
  await on(ines, ({ metadata }, name) => metadata.updateMetadata({ name }), 'Kingdom');
  for (const forgery of forgeries) await on(ines, ({ forge }, [vsk, id, text]) => forge(vsk, id, text), forgery);
  await createRole(ines, 'Gardener', 0n);
  // The new role is the lowest, so it comes last. Its arrival is the signal that the forgeries
  // before it have been dealt with.
  await expect.poll(async () => (await rosterOn(owner)).roles).toEqual([...before.roles, 'Gardener']);
  const after = await rosterOn(owner);
  // Puts the old list of roles back and blanks the permissions of the Gardener. `toEqual` skips
  // undefined properties, so everything else has to be as it was: grants, permissions, bans and
  // the community's name.
  expect({ ...after, roles: before.roles, permissions: { ...after.permissions, Gardener: undefined } }).toEqual(before);

  // Time-outs, kicks and bans by members with the permission.
  const timeout = (device: Page, member: Pubkey) =>
    on(device, ({ guestbook }, target) => guestbook.timeout(target, 600), member);
  // There may be no time-outs yet, which gives an empty list here.
  const timedOut = (device: Page) => on(device, ({ guestbook }) => [...(guestbook.timeouts?.keys() ?? [])], undefined);
  // Tomas has no right to do this, but his call isn't expected to fail. Instead, the devices must
  // leave it out: afterwards only Tomas himself is timed out, by Ines.
  await timeout(tomas, inesKey);
  await timeout(ines, tomasKey);
  await expect.poll(() => timedOut(tomas)).toEqual([tomasKey]);
  await expect.poll(() => timedOut(owner)).toEqual([tomasKey]);

  const kick = (device: Page, target: Pubkey) =>
    on(device, ({ moderation }, request) => moderation.kick(request), { target });
  const ban = (device: Page, target: Pubkey) =>
    on(device, ({ moderation }, request) => moderation.ban(request), { target });
  const yukiKey = keyOf('yuki');
  const isMember = (device: Page, key: Pubkey) => on(device, ({ members }, member) => members.has(member), key);
  await expect(kick(tomas, inesKey)).rejects.toThrow("don't have permission to kick");
  await expect(ban(tomas, inesKey)).rejects.toThrow("don't have permission to ban");
  // Ines may ban, but not the owner, who stands above all roles. The two refusals before this come
  // from Tomas lacking the permissions.
  await expect(ban(ines, ownerKey)).rejects.toThrow("don't have permission to ban");
  // The owner's device must know Yuki as a member first. Otherwise her absence after the kick
  // would prove nothing.
  await expect.poll(() => isMember(owner, yukiKey)).toBe(true);
  await kick(ines, yukiKey);
  await expect.poll(() => isMember(owner, yukiKey)).toBe(false);
  expect(await ban(ines, tomasKey)).toMatchObject({ publicBan: true, banned: [tomasKey] });
  await expect.poll(async () => (await rosterOn(owner)).banned).toEqual([tomasKey]);

  // Her decisions remain when she loses the role, but she can't make new ones.
  const demoted = giveRoles(owner, inesKey, []);
  // The change of roles waits for this answer, so it is started above without `await` and awaited
  // only after the click. Awaiting it first would leave the test stuck.
  await owner.getByRole('button', { name: 'Keep in force' }).click();
  await demoted;
  // Her device must have learned of the loss before she tries again, or the role could still be
  // created.
  await expect.poll(async () => (await rosterOn(ines)).grants[inesKey]).toBeUndefined();
  await expect(createRole(ines, 'Spy', 0n)).rejects.toThrow('needs the Manage roles permission');
  const { banned, roles } = await rosterOn(owner);
  // The ban and the Gardener role both came from Ines, and both outlast her own role.
  expect([banned, roles]).toEqual([[tomasKey], [...before.roles, 'Gardener']]);
}, 600_000);
