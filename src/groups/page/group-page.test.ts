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

test('who runs the relay leads in its groups, and its plain members do not', () =>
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
  ['anybody when they lead nothing', undefined, eve, []],
])('what somebody can do to %s', (_, admin, member, labels) => {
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
  ['both when it lacks more than one of them takes', 0, 2, -60, 2],
  ['none when it has enough', 0, 2, 0, 0],
  ['one less when there is room for it again', 2, 2, 52, 1],
  ['as many as before when there is not', 2, 2, 51, 2],
  ['none that is gone anyway', 2, 1, 0, 1],
])('a title sends away %s', (_, count, max, freePx, expected) =>
  expect(overflowCount(count, max, freePx)).toBe(expected),
);

test.each([
  ['a stranger', { isMember: false }, '', true],
  ['a member', {}, 'code', false],
  ['whoever waits for an admin', { isPerhapsWaiting: true }, '', false],
  ['the same with an invite', { isPerhapsWaiting: true }, 'code', true],
])('%s is offered to join: %s %s %s', (_, state, inviteCode, isOffered) => {
  const page = { isLoading: false, isMember: true, isMembershipPending: false, isPerhapsWaiting: false, me: ann };
  expect(mayAskToJoin({ ...page, ...state }, inviteCode)).toBe(isOffered);
});
