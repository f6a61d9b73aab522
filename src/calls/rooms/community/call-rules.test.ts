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
  ['was banned, whatever else', { isBanned: true, isKicked: true, isMember: false }, 'banned'],
  ['was kicked', { isKicked: true }, 'kicked'],
  ['is in a blocked community', { isBlocked: true, isDissolved: true }, 'blocked'],
  ['may finish the call of a community that has ended', { isDissolved: true, isMember: false }, undefined],
  ['has left', { isMember: false, hasChannel: undefined }, 'removed'],
  ['is not known yet', { isMember: undefined, hasChannel: undefined }, undefined],
  ['sees the channel go', { hasChannel: false, mayJoin: false }, 'channel-gone'],
  ['may no longer join calls', { mayJoin: false }, 'may-not-join'],
])('a member who %s', (_, changes, reason) => expect(reasonToLeave({ ...MEMBER, ...changes })).toBe(reason));

test.each<[string, Pubkey, number | undefined, boolean]>([
  ['after joining', ANA, 999_000, true],
  ['before joining again', ANA, 1_001_000, false],
  ['of somebody else', BO, 0, false],
  ['of the owner', OWNER, 0, false],
  ['while it is not known since when', ANA, undefined, false],
])('whether a ban ends the call: one %s', (_, member, joinedMs, isBanned) => {
  const bannedAt = new Map([ANA, OWNER].map((each) => [each, 1_000]));
  const state = { banned: new Set(bannedAt.keys()), bannedAt, ownerHex: OWNER };
  expect(isBannedSinceJoin(state, member, joinedMs)).toBe(isBanned);
});

test('of the connections in the room, only those that members claim can be seen and heard', () => {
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
  ['a newer one of the account has come', 2, 'other', true],
  ['the other one is older, such as that of a page before its reload', 0, 'other', false],
  ['both have come in the same second, and one goes', 1, 'other', true],
  ['the others know this one', 2, 'mine', false],
  ['the announced one has not come yet', 2, 'later', false],
])('a device leaves when %s', (_, joinedMs, announced, isLeaving) => {
  const connections = [
    { identity: 'mine', isLocal: true, joinedMs: 1 },
    { identity: 'other', isLocal: false, joinedMs },
  ];
  expect(isReplaced(connections, announced)).toBe(isLeaving);
});

test('the other call is the one with the most members, and of two the first', () => {
  const at = (...hosts: string[]) => hosts.map((host) => ({ broker: `https://${host}.example/` }));
  expect(busiestBroker(at('a', 'b', 'b', 'a'))).toBe('https://a.example');
  expect(busiestBroker([{}, ...at('a', 'b', 'b')])).toBe('https://b.example');
  expect(busiestBroker([])).toBeUndefined();
});
