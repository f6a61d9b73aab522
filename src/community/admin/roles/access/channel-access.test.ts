import { hexToBytes } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { idOf, keyOf } from '#src/community/protocol/editions/community.fixture.ts';
import { PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import type { Hex64, PermissionOverwrite, Role, Roster } from '#src/community/protocol/types.ts';
import { channelsVisibleTo } from './channels-visible-to.ts';
import { planMemberRemovalRekey, planRoleRevocationRekey } from './plan-removal-rekey.ts';

const [owner, ana, ben, eva] = ['0', '1', '2', '3'].map(keyOf) as [Pubkey, Pubkey, Pubkey, Pubkey];
const [VAULT, CAVE] = [idOf('6') as ChannelId, idOf('7') as ChannelId];
const channels = [VAULT, CAVE].map((idHex) => ({ idHex, heldByMe: idHex === VAULT }));

const role = (digit: string, scope?: Hex64): Role => ({
  roleId: idOf(digit),
  name: digit,
  position: 1,
  permissions: 0n,
  color: 0,
  scope: scope ? { kind: 'channel', channelId: scope.toUpperCase() } : { kind: 'server' },
});
const grants = [
  { member: ana, roleIds: [idOf('a'), idOf('b')] },
  { member: ben, roleIds: [idOf('a')] },
];
/** Both roles give access to the vault. */
const legacy: Roster = { roles: [role('a', VAULT), role('b', VAULT)], grants };
const opens = (target: PermissionOverwrite['target'], allow: bigint): PermissionOverwrite => ({
  scope: VAULT,
  target,
  allow,
  deny: 0n,
});
/** The first role and Eva's own permission give access to the vault, but not to earlier messages. */
const ranked: Roster = {
  roles: [role('a'), role('b')],
  grants,
  everyone: P.VIEW_CHANNEL,
  overwrites: [
    opens({ kind: 'role', id: idOf('a') }, P.VIEW_CHANNEL | P.READ_MESSAGE_HISTORY),
    opens({ kind: 'member', id: eva }, P.VIEW_CHANNEL),
  ],
};

describe('channelsVisibleTo', () => {
  const keys = [VAULT, CAVE].map((id) => ({ id: hexToBytes(id) }));
  const given = (roster: Roster | undefined, member: Pubkey) =>
    channelsVisibleTo(keys, { kind: 'member', roster, owner, member }).map(({ id }) =>
      keys.findIndex((key) => key.id === id),
    );

  test.each([
    ['all keys for the owner', ranked, owner, [0, 1]],
    ['the key of a channel that a role opens', ranked, ben, [0]],
    ['no keys without the permission to read earlier messages', ranked, eva, []],
    ['the key of a channel that a channel role opens', legacy, ben, [0]],
    ['no keys for other members', legacy, eva, []],
  ])('returns %s', (_, roster, member, expected) => expect(given(roster, member)).toEqual(expected));

  test('returns no keys for a link, and throws while the roles are loading', () => {
    expect(channelsVisibleTo(keys, { kind: 'link' })).toEqual([]);
    expect(() => given(undefined, ben)).toThrow('Still loading');
    expect(channelsVisibleTo([], { kind: 'member', owner, member: ben })).toEqual([]);
  });
});

test.each([
  [
    'members who still see the channel get the new key',
    legacy,
    role('a', VAULT),
    [ana, ben],
    { keep: [ana, owner], removed: [ben] },
  ],
  ['no new key if all members still see the channel', legacy, role('a', VAULT), [ana], undefined],
  ['no new key for a role of the whole community', legacy, role('a'), [ben], undefined],
])('planRoleRevocationRekey: %s', (_, roster, taken, losing, plan) => {
  const expected = plan && { channelIdHex: VAULT, heldByMe: true, ...plan };
  expect(planRoleRevocationRekey(roster, owner, taken, losing, channels)).toEqual(expected);
});

test.each([
  ['by a channel role', legacy, ben, [ana, owner]],
  ['by a role that opens it', ranked, ben, [ana, eva, owner]],
  ['by their own permission', ranked, eva, [ana, ben, owner]],
])('planMemberRemovalRekey replaces the key if the member saw a private channel %s', (_, roster, removed, keep) => {
  const plans = planMemberRemovalRekey(roster, owner, [removed], channels);
  expect(plans).toEqual([{ channelIdHex: VAULT, heldByMe: true, keep, removed: [removed] }]);
  const [plan] = planMemberRemovalRekey(roster, owner, [removed], channels, new Set([ana]));
  expect(plan?.keep).not.toContain(ana);
});
