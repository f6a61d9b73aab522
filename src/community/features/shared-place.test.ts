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
  ['a channel', {}, roster, true, true],
  ['a call', { view: 'voice' }, roster, true, false],
  ['a private channel', { isPrivate: true }, roster, false, false],
  ['a channel that becomes private', { publicUntil: 1 }, roster, false, true],
  ['a channel that somebody may not read', {}, denied(P.READ_MESSAGE_HISTORY), false, false],
  ['a call that somebody may not join', { view: 'voice' }, denied(P.CONNECT), false, false],
  ['a channel where somebody may not call', {}, denied(P.CONNECT), true, true],
  ['a community without ranked roles', {}, { roles: [], grants: [] }, true, true],
])('%s: whether statistics count it, and topics lead there', (_, change, roles, isCounted, isShared) => {
  const channel = { idHex, isPrivate: false, ...change } as CommunityChannel;
  expect(isPublicChannel(channel, roles)).toBe(isCounted);
  const control = controlStateWith({ ownerHex: '0'.repeat(64) as Pubkey, roster: roles });
  expect(judgePlaces([channel], control)(idHex) === 'shared').toBe(isShared);
});
