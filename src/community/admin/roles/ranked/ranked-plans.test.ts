import { beforeEach, expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { buildGrantEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { clearControlEditionMemos } from '#src/community/protocol/editions/opened-editions.ts';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import { staffTierByGrant } from '#src/community/protocol/roster/staff-tiers.ts';
import type { ControlState, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { sortedCategories } from '#src/community/sync/channels/channel-order.ts';
import {
  ADMIN,
  admin,
  CATEGORY,
  CHANNEL,
  guest,
  HELPER,
  helper,
  MODERATOR,
  moderator,
  owner,
  PAINTER,
  RankedTown,
} from '../ranked-town.fixture.ts';
import { planCreateCategory, planMoveCategory } from './plan-categories.ts';
import { planSetOverwrite, planSetSync } from './plan-channel-permissions.ts';
import { checkMemberRoles, planSetStaffTier } from './plan-member-roles.ts';
import { planMoveRole, planRoleReorder } from './plan-move-role.ts';
import { planCreateRole, planDeleteRole, planEditRole, planSetEveryone } from './plan-roles.ts';
import { applyPublishedEditions } from './apply-published-editions.ts';
import type { RankedEdit } from './ranked-edit.ts';
import { rankedRolesInOrder } from './role-order.ts';

beforeEach(clearControlEditionMemos);

type Plan = (edit: RankedEdit) => StreamRumor;

/** Everything that members see. Omits the roles' positions, because they also count the ranks of refused editions. */
const seen = ({ categories, channels, roster }: ControlState): string =>
  encodeFolded({ categories, channels, ...roster, roles: roster.roles.map((role) => ({ ...role, position: 0 })) });

const fields = (permissions: bigint) => ({ name: 'new', permissions, color: 1 });
const create =
  (permissions: bigint, index?: number): Plan =>
  (edit) =>
    planCreateRole(edit, fields(permissions), index).rumor;
const editOf =
  (roleId: Hex64, permissions: bigint): Plan =>
  (edit) =>
    planEditRole(edit, roleId, fields(permissions)).rumor;
const remove =
  (roleId: Hex64): Plan =>
  (edit) =>
    planDeleteRole(edit, roleId).rumor;
const move =
  (roleId: Hex64, index: number): Plan =>
  (edit) =>
    planMoveRole(edit, roleId, index).rumor;
const give =
  (member: Pubkey, ...roleIds: Hex64[]): Plan =>
  (edit) => {
    const { actor, communityId, state } = edit;
    const grant = { member, roleIds: checkMemberRoles(edit, member, roleIds) };
    const entity = new RankedTown().ids.grant(member);
    return buildGrantEdition(communityId, grant, nextEditionFields(state, communityId, actor, entity));
  };
const deny =
  (target: Parameters<typeof planSetOverwrite>[2]['target'], bits: bigint): Plan =>
  (edit) =>
    planSetOverwrite(edit, new Set(), { scope: CHANNEL, target, allow: 0n, deny: bits });

test.each<[string, Pubkey, Plan]>([
  ['creating a role with the actor’s permissions', moderator, create(P.KICK)],
  ['creating a role directly below the actor’s', moderator, create(0n, 2)],
  ['editing a lower role', moderator, editOf(HELPER, 0n)],
  ['deleting a lower role', moderator, remove(HELPER)],
  ['moving a role to directly below the actor’s', moderator, move(PAINTER, 2)],
  ['changing the permissions of everyone', moderator, (edit) => planSetEveryone(edit, P.VIEW_CHANNEL)],
  ['giving a lower role to a member', moderator, give(guest, PAINTER)],
  ['removing a role from a lower member', moderator, give(helper)],
  ['muting a lower role in a channel', moderator, deny({ kind: 'role', id: HELPER }, P.SEND_MESSAGES)],
  ['syncing a channel with its category', moderator, (edit) => planSetSync(edit, new Set(), CHANNEL, CATEGORY)],
  ['creating a category', admin, (edit) => planCreateCategory(edit, 'Harbour').rumor],
])('a planned edition is valid for all members: %s', (_, actor, plan) => {
  const town = new RankedTown();
  const before = seen(town.fold());
  town.take(plan(town.editBy(actor)));
  expect(seen(town.fold())).not.toBe(before);
});

test.each<[string, Pubkey, Plan, string]>([
  ['creating a role above the actor’s', moderator, create(0n, 1), 'only create roles beneath'],
  ['creating a role with a permission that the actor lacks', moderator, create(P.BAN), "permissions you don't hold"],
  ['creating a role without “Manage roles”', helper, create(0n), 'needs the Manage roles permission'],
  ['editing the actor’s own role', moderator, editOf(MODERATOR, 0n), 'only edit roles beneath'],
  [
    'giving a lower role a permission that the actor lacks',
    moderator,
    editOf(HELPER, P.BAN),
    "permissions you don't hold",
  ],
  ['deleting a higher role', moderator, remove(ADMIN), 'only delete roles beneath'],
  ['moving a role above the actor’s', moderator, move(PAINTER, 1), 'to a place beneath your own'],
  [
    'giving everyone a permission that the actor lacks',
    moderator,
    (edit) => planSetEveryone(edit, P.BAN),
    "You can't give everyone",
  ],
  ['giving the actor’s own role to a member', moderator, give(guest, MODERATOR), "You can't grant “role 2”"],
  ['giving the actor another role', moderator, give(moderator, MODERATOR, HELPER), 'members beneath you'],
  ['removing the roles of a higher member', moderator, give(admin), 'members beneath you'],
  ['muting a higher role in a channel', moderator, deny({ kind: 'role', id: ADMIN }, P.SEND_MESSAGES), 'beneath you'],
  [
    'muting a higher member in a channel',
    moderator,
    deny({ kind: 'member', id: admin }, P.SEND_MESSAGES),
    'beneath you',
  ],
  [
    'syncing a channel without “Manage roles”',
    helper,
    (edit) => planSetSync(edit, new Set(), CHANNEL, CATEGORY),
    'Manage roles',
  ],
  [
    'creating a category without “Manage channels”',
    moderator,
    (edit) => planCreateCategory(edit, 'Harbour').rumor,
    'Manage channels',
  ],
])('a plan throws, and the same edition written by hand is ignored: %s', (_, actor, plan, reason) => {
  const town = new RankedTown();
  const before = seen(town.fold());
  expect(() => plan(town.editBy(actor))).toThrow(reason);
  const { content, tags } = plan(town.editBy(owner));
  town.write(actor, tagValue(tags, 'vsk') ?? '', tagValue(tags, 'eid') ?? '', content);
  expect(seen(town.fold())).toBe(before);
});

/** Publishes planned editions and folds again. */
function publish(town: RankedTown, ...rumors: StreamRumor[]): ControlState {
  for (const rumor of rumors) town.take(rumor);
  return town.fold();
}

const orderIn = (state: ControlState) => rankedRolesInOrder(state).map(({ roleId }) => roleId);

test.each([
  ['none for the current order', [ADMIN, MODERATOR, HELPER, PAINTER], 0],
  ['one to move the last role to the top', [PAINTER, ADMIN, MODERATOR, HELPER], 1],
  ['three to reverse the order', [PAINTER, HELPER, MODERATOR, ADMIN], 3],
  ['two with an omitted role, which goes last', [HELPER, ADMIN, PAINTER], 2],
])('planRoleReorder returns as few moves as possible: %s', (_, ordered, count) => {
  const town = new RankedTown();
  const moves = planRoleReorder(town.fold(), ordered);
  expect(moves).toHaveLength(count);
  let projected = town.fold();
  for (const { index, roleId } of moves) {
    const { rank, rumor } = planMoveRole({ ...town.editBy(owner), state: projected }, roleId, index);
    projected = applyPublishedEditions(projected, [rumor], { roleId, rank });
    town.take(rumor);
  }
  const left = [ADMIN, MODERATOR, HELPER, PAINTER].filter((roleId) => !ordered.includes(roleId));
  expect([orderIn(town.fold()), orderIn(projected)]).toEqual([
    [...ordered, ...left],
    [...ordered, ...left],
  ]);
});

test('a role moved above its grantor keeps its members if the actor grants it again', () => {
  const town = new RankedTown();
  publish(town, give(guest, PAINTER)(town.editBy(moderator)));
  const { resign, rumor } = planMoveRole(town.editBy(owner), PAINTER, 1);
  expect(resign).toEqual([{ member: guest, roleIds: [PAINTER] }]);
  const regiven = give(guest, PAINTER)(town.editBy(owner));
  const holders = ({ roster }: ControlState) => roster.grants.filter(({ roleIds }) => roleIds.includes(PAINTER));
  expect(holders(publish(town, regiven, rumor))).toHaveLength(1);
  const careless = new RankedTown();
  publish(careless, give(guest, PAINTER)(careless.editBy(moderator)));
  expect(holders(publish(careless, planMoveRole(careless.editBy(owner), PAINTER, 1).rumor))).toHaveLength(0);
});

test('planSetStaffTier creates a missing moderator role, and can remove a member from it', () => {
  const town = new RankedTown();
  publish(town, give(guest, PAINTER)(town.editBy(owner)));
  const setTier = (tier?: 'moderator') => {
    const { create, roleIds } = planSetStaffTier(town.editBy(owner), guest, tier);
    if (create) town.take(create.rumor);
    return publish(town, give(guest, ...roleIds)(town.editBy(owner))).roster;
  };
  expect(staffTierByGrant(setTier('moderator'), guest)).toBe('moderator');
  const roster = setTier();
  expect([staffTierByGrant(roster, guest), memberRoles(roster, guest).length]).toEqual([undefined, 1]);
  expect(() => planSetStaffTier(town.editBy(moderator), guest, 'moderator')).toThrow("You can't grant “Moderator”");
});

test('planMoveCategory first gives a position to categories without one', () => {
  const town = new RankedTown();
  const twin = planCreateCategory(town.editBy(owner), ' Harbour ').idHex;
  town.write(owner, '15', twin, '{"name":"Harbour","position":"5"}');
  const { idHex, rumor } = planCreateCategory(town.editBy(owner), 'Beach');
  publish(town, rumor);
  const repaired = planMoveCategory(town.editBy(owner), idHex, 1);
  expect(repaired).toHaveLength(2);
  expect(sortedCategories(publish(town, ...repaired)).map(({ name }) => name)).toEqual(['Harbour', 'Beach', 'Town']);
});
