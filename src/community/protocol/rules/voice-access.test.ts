import { expect, test } from 'vitest';
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '../roster/permissions.ts';
import type { Roster } from '../types.ts';
import { controlStateWith } from './control-state.fixture.ts';
import { buildVoicePermissionResolver, canJoinVoiceChannel } from './voice-access.ts';

const id = (char: string) => char.repeat(64) as Pubkey;
const [owner, ana, ben, cleo] = [id('0'), id('1'), id('2'), id('3')];
const channel = id('c') as string as ChannelId;
const roster: Roster = { everyone: DEFAULT_EVERYONE_PERMISSIONS, roles: [], grants: [] };
const denied = (deny: bigint): Roster => ({
  ...roster,
  overwrites: [{ scope: channel, target: { kind: 'member', id: ana }, allow: 0n, deny }],
});
const stateOf = (of: Roster, ...banned: readonly Pubkey[]) =>
  controlStateWith({ ownerHex: owner, roster: of, banned: new Set(banned) });
const legacy: Roster = { roles: [], grants: [] };

test.each([
  ['allows a channel of a community whose control state is not loaded', undefined, true, true],
  ['allows a member', stateOf(roster), false, true],
  ['forbids a banned member', stateOf(roster, ana), false, false],
  ['forbids a member without the permission to connect', stateOf(denied(P.CONNECT)), false, false],
  ['forbids a member who cannot view the channel', stateOf(denied(P.VIEW_CHANNEL)), false, false],
  ['forbids a private channel without an invitation', stateOf(roster), true, false],
  ['allows a public channel without ranked roles', stateOf(legacy), false, true],
  ['forbids a private channel without ranked roles', stateOf(legacy), true, false],
])('canJoinVoiceChannel %s', (_, state, isPrivate, may) => {
  expect(canJoinVoiceChannel(state, channel, isPrivate, ana)).toBe(may);
});

test('the permission to speak depends on roles, time-outs and mutes by moderators', () => {
  const timeout = { by: owner, fromSecs: 0, until: 60, ms: 0, rumorId: 'x' as EventId };
  const silenced = (author: Pubkey, serverMuted: boolean, serverDeafened: boolean) => ({
    author,
    serverMuted,
    serverDeafened,
  });
  const speakers = (me: Pubkey, nowMs = 0) => {
    const present = [silenced(ben, true, false), silenced(cleo, false, true)];
    const resolve = buildVoicePermissionResolver(
      stateOf(denied(P.VIDEO)),
      channel,
      false,
      new Map([[owner, timeout]]),
      present,
      me,
      nowMs,
    );
    return [owner, ana, ben, cleo].map((key) => resolve(key));
  };
  const no = { speak: false };
  expect(speakers(ana)).toMatchObject([{ speak: false, video: false }, { speak: true, video: false }, no, no]);
  expect(speakers(ana, 60_000)[0]).toEqual({ speak: true, video: true, priority: true });
  // Deafened members can't hear anyone.
  expect(speakers(cleo, 60_000)).toMatchObject([no, no, no, no]);
});
