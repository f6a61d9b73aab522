import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { actionsFor } from './actions-for.ts';
import { listGroupLeaders, tierOf } from './group-leaders.ts';
import { overflowCount } from './overflow-count.ts';
import { mayAskToJoin } from './use-group-page.ts';

const [ann, ben, cat, dan, eve] = ['ann', 'ben', 'cat', 'dan', 'eve'] as Pubkey[] as [
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
];

const leaders = listGroupLeaders(
  [
    { pubkey: ann, roles: ['Admin'] },
    { pubkey: ben, roles: ['moderator', 'gardener'] },
    { pubkey: cat, roles: ['gardener'] },
  ],
  new Map([
    [ben, 'member'],
    [cat, 'admin'],
    [dan, 'owner'],
    [eve, 'member'],
  ]),
);

test('listGroupLeaders includes the owner and admins of the relay, but not its plain members', () =>
  expect([...leaders].map(([pubkey, roles]) => [pubkey, tierOf(roles)])).toEqual([
    [ann, 'admin'],
    [ben, 'moderator'],
    [cat, 'admin'],
    [dan, 'owner'],
  ]));

test.each([
  ['a moderator', ann, ben, ['Make admin', 'Remove role', 'Remove from channel']],
  ['an admin', ann, cat, ['Demote to moderator', 'Remove role', 'Remove from channel']],
  ['a member', ann, eve, ['Make admin', 'Make moderator', 'Remove from channel']],
  ['the owner of the relay', ann, dan, []],
  ['themselves', ann, ann, []],
  ['a member without being an admin', undefined, eve, []],
])('actionsFor lists what a user can do to %s', (_, admin, member, labels) => {
  const asked: unknown[] = [];
  const actions = actionsFor(member, {
    admin,
    leaders,
    putUser: (...change) => asked.push(change),
    removeUser: (pubkey) => asked.push([pubkey]),
  });
  expect(actions.map(({ label }) => label)).toEqual(labels);
  expect(actions.every(({ confirm }) => confirm)).toBe(true);
  for (const { onSelect } of actions) onSelect();
  expect(asked).toHaveLength(labels.length);
});

test.each([
  ['both buttons if the width of more than one is missing', 0, 2, -60, 2],
  ['no button if there is enough room', 0, 2, 0, 0],
  ['one button fewer once there is room for it', 2, 2, 52, 1],
  ['as many buttons as before if there is no room for another', 2, 2, 51, 2],
  ['no button that no longer exists', 2, 1, 0, 1],
])('overflowCount hides %s', (_, count, max, freePx, expected) =>
  expect(overflowCount(count, max, freePx)).toBe(expected),
);

test.each([
  ['a stranger', { isMember: false }, '', true],
  ['a member', {}, 'code', false],
  ['a user who may be waiting for an admin', { isPerhapsWaiting: true }, '', false],
  ['a waiting user with an invite', { isPerhapsWaiting: true }, 'code', true],
])('%s can ask to join with the state %s and the invite code "%s": %s', (_, state, inviteCode, isOffered) => {
  const page = { isLoading: false, isMember: true, isMembershipPending: false, isPerhapsWaiting: false, me: ann };
  expect(mayAskToJoin({ ...page, ...state }, inviteCode)).toBe(isOffered);
});
