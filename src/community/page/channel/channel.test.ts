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
  ['an answer keeps what it answers', true, [quote, mention]],
  ['any other message quotes nothing', false, [mention]],
])('%s, and no tag names the channel', (_, isReply, kept) =>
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
  ['a member writes', {}, undefined],
  ['a visitor is asked to sign in by the composer', { me: undefined, can: cannot }, undefined],
  ['a dissolved community says so before anything else', { isDissolved: true, isExcluded: true }, 'dissolved'],
  ['who has lost access learns it before a time-out', { isExcluded: true, timedOutUntil: 9 }, 'excluded'],
  ['who came in by keys that are out of date can only wait', { isStranded: true, timedOutUntil: 9 }, 'stranded'],
  ['a time-out', { timedOutUntil: 9, can: cannot }, 'timed-out'],
  ['no right to send', { can: cannot, control: silenced }, 'cannot-send'],
  ['the right, but no key yet', { can: cannot }, 'key-pending'],
])('what stands below the messages: %s', (_, standing, kind) =>
  expect(postingNoticeKind({ ...member, can, ...standing })).toBe(kind),
);
