import { expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { outgoingTags } from '#src/community/view/channel/outgoing-tags.ts';
import { postingNoticeKind } from './posting-notice-kind.ts';

const quote = ['q', 'answered', '', 'author'];
const mention = ['p', 'author'];

test.each([
  ['keeps the quote of a reply', true, [quote, mention]],
  ['removes the quote from other messages', false, [mention]],
])('outgoingTags %s, and always removes the channel', (_, isReply, kept) =>
  expect(outgoingTags([['h', 'channel'], quote, ['e', 'answered'], mention], isReply)).toEqual(kept),
);

const me = 'a'.repeat(64) as Pubkey;
const channel = { idHex: 'c'.repeat(64) as ChannelId } as CommunityChannel;
const silenced = controlStateWith({
  ownerHex: 'b'.repeat(64) as Pubkey,
  roster: {
    roles: [],
    grants: [],
    everyone: PERMISSIONS.SEND_MESSAGES,
    overwrites: [
      { scope: channel.idHex, target: { kind: 'member', id: me }, allow: 0n, deny: PERMISSIONS.SEND_MESSAGES },
    ],
  },
});
const member = {
  me,
  channel,
  control: undefined,
  isDissolved: false,
  isExcluded: false,
  isStranded: false,
  timedOutUntil: undefined,
};
const can = { post: true } as Parameters<typeof postingNoticeKind>[0]['can'];
const cannot = { ...can, post: false };

test.each<[string, Partial<Parameters<typeof postingNoticeKind>[0]>, string | undefined]>([
  ['a member who can write', {}, undefined],
  ['a visitor, whom the composer asks to sign in', { me: undefined, can: cannot }, undefined],
  ['a dissolved community, before any other notice', { isDissolved: true, isExcluded: true }, 'dissolved'],
  ['an excluded member, before a time-out', { isExcluded: true, timedOutUntil: 9 }, 'excluded'],
  ['a member with outdated keys, before a time-out', { isStranded: true, timedOutUntil: 9 }, 'stranded'],
  ['a member with a time-out', { timedOutUntil: 9, can: cannot }, 'timed-out'],
  ['a member without the permission to send', { can: cannot, control: silenced }, 'cannot-send'],
  ['a member who has not received the key yet', { can: cannot }, 'key-pending'],
])('postingNoticeKind for %s', (_, standing, kind) =>
  expect(postingNoticeKind({ ...member, can, ...standing })).toBe(kind),
);
