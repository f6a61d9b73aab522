import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { EMPTY_VOICE_ROSTER, type VoiceRoster } from '../../signals/presence.ts';
import { planFrameAccess } from './frame-access.ts';
import { type CallMembership, isBannedSinceJoin, reasonToLeave } from './reason-to-leave.ts';
import { isReplaced } from './use-newer-device.ts';
import { busiestBroker } from './use-other-calls-notice.tsx';

const [ANA, BO, OWNER] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey];

const MEMBER: CallMembership = {
  isBanned: false,
  isKicked: false,
  isBlocked: false,
  isDissolved: false,
  isMember: true,
  hasChannel: true,
  mayJoin: true,
};

test.each<[string, Partial<CallMembership>, string | undefined]>([
  ['stays', {}, undefined],
  ['was banned and kicked', { isBanned: true, isKicked: true, isMember: false }, 'banned'],
  ['was kicked', { isKicked: true }, 'kicked'],
  ['is in a blocked community', { isBlocked: true, isDissolved: true }, 'blocked'],
  ['is in the call of a dissolved community', { isDissolved: true, isMember: false }, undefined],
  ['is no longer a member', { isMember: false, hasChannel: undefined }, 'removed'],
  ['has an unknown membership', { isMember: undefined, hasChannel: undefined }, undefined],
  ['no longer has the channel', { hasChannel: false, mayJoin: false }, 'channel-gone'],
  ['may no longer join calls', { mayJoin: false }, 'may-not-join'],
])('reasonToLeave for a member who %s', (_, changes, reason) =>
  expect(reasonToLeave({ ...MEMBER, ...changes })).toBe(reason),
);

test.each<[string, Pubkey, number | undefined, boolean]>([
  ['after the member has joined', ANA, 999_000, true],
  ['before the member has joined again', ANA, 1_001_000, false],
  ['of another member', BO, 0, false],
  ['of the owner', OWNER, 0, false],
  ['and an unknown time of joining', ANA, undefined, false],
])('isBannedSinceJoin with a ban %s', (_, member, joinedMs, isBanned) => {
  const bannedAt = new Map([ANA, OWNER].map((each) => [each, 1_000]));
  const state = { banned: new Set(bannedAt.keys()), bannedAt, ownerHex: OWNER };
  expect(isBannedSinceJoin(state, member, joinedMs)).toBe(isBanned);
});

test('planFrameAccess opens only connections claimed by members, and the device’s own', () => {
  const claims = new Map([
    ['one', [ANA]],
    ['two', [ANA, BO]],
    ['elsewhere', [BO]],
  ]);
  const roster: VoiceRoster = { ...EMPTY_VOICE_ROSTER, claims };
  expect(Object.fromEntries(planFrameAccess(['own'], ['one', 'two', 'nobody'], roster))).toEqual({
    own: 'open',
    one: 'open',
    two: 'open',
    nobody: 'blocked',
  });
});

test.each<[string, number, string | undefined, boolean]>([
  ['true if a newer connection of the account has joined', 2, 'other', true],
  ['false if the other connection of the account is older', 0, 'other', false],
  ['true if both joined in the same second and the other one is announced', 1, 'other', true],
  ['false if this connection is the announced one', 2, 'mine', false],
  ['false if the announced connection has not joined yet', 2, 'later', false],
])('isReplaced returns %s', (_, joinedMs, announced, isLeaving) => {
  const connections = [
    { identity: 'mine', isLocal: true, joinedMs: 1 },
    { identity: 'other', isLocal: false, joinedMs },
  ];
  expect(isReplaced(connections, announced)).toBe(isLeaving);
});

test('busiestBroker returns the broker with the most members, or the first of equal ones', () => {
  const at = (...hosts: string[]) => hosts.map((host) => ({ broker: `https://${host}.example/` }));
  expect(busiestBroker(at('a', 'b', 'b', 'a'))).toBe('https://a.example');
  expect(busiestBroker([{}, ...at('a', 'b', 'b')])).toBe('https://b.example');
  expect(busiestBroker([])).toBeUndefined();
});
