import { expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { CommunityChannel, Roster } from '#src/community/protocol/types.ts';
import { isPublicChannel, judgePlaces } from './shared-place.ts';

const idHex = 'c'.repeat(64) as ChannelId;
const roster: Roster = { everyone: DEFAULT_EVERYONE_PERMISSIONS, roles: [], grants: [] };
const denied = (deny: bigint): Roster => ({
  ...roster,
  overwrites: [{ scope: idHex, target: { kind: 'member', id: '1'.repeat(64) as Pubkey }, allow: 0n, deny }],
});

test.each<[string, Partial<CommunityChannel>, Roster, boolean, boolean]>([
  ['a text channel', {}, roster, true, true],
  ['a voice channel', { view: 'voice' }, roster, true, false],
  ['a private channel', { isPrivate: true }, roster, false, false],
  ['a channel that is becoming private', { publicUntil: 1 }, roster, false, true],
  ['a channel whose history a member cannot read', {}, denied(P.READ_MESSAGE_HISTORY), false, false],
  ['a voice channel that a member cannot join', { view: 'voice' }, denied(P.CONNECT), false, false],
  ['a text channel where a member cannot join calls', {}, denied(P.CONNECT), true, true],
  ['a community without ranked roles', {}, { roles: [], grants: [] }, true, true],
])('isPublicChannel and judgePlaces for %s', (_, change, roles, isCounted, isShared) => {
  const channel = { idHex, isPrivate: false, ...change } as CommunityChannel;
  expect(isPublicChannel(channel, roles)).toBe(isCounted);
  const control = controlStateWith({ ownerHex: '0'.repeat(64) as Pubkey, roster: roles });
  expect(judgePlaces([channel], control)(idHex) === 'shared').toBe(isShared);
});
