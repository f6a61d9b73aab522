import { expect, test } from 'vitest';
import { NOW_MS, personOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { DEFAULT_SPAM_POLICY } from '#src/community/sync/rows/spam/spam-policy.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { communityMessageRules } from '../community-message-rules.ts';
import { type ActivityInput, channelActivity } from './channel-activity.ts';

const [me, owner, ann] = [personOf('me'), personOf('owner'), personOf('ann')];
const NOW = NOW_MS / 1000;
const state = controlStateWith({ ownerHex: owner, banned: new Set([personOf('banned')]) });
const rules = communityMessageRules({ id: new Uint8Array(32) } as Community, state, me);

const activityOf = (rumors: readonly PlainRumor[], more: Partial<ActivityInput> = {}) =>
  channelActivity({
    rumors,
    happenings: [],
    isForum: false,
    rules,
    channelRules: {},
    viewer: me,
    muted: new Set([personOf('muted')]),
    joinedAtMs: NOW_MS - 500,
    policy: DEFAULT_SPAM_POLICY,
    joinTimes: undefined,
    nowMs: NOW_MS,
    ...more,
  });

const toMe = [['p', me]];
const title = [['subject', 'News']];
const flood = Array.from({ length: 12 }, (_, index) => rowOf(`${index}`, 'ann', { content: 'Buy now, it is cheap!' }));
const talk = 'ann s t u v w x y z'
  .split(' ')
  .map((author, index) => rowOf(`${author} says`, author, { ms: NOW_MS - (index ? 0 : 600_000) }));

test.each<[string, PlainRumor[], Partial<ActivityInput>, latest: number, latestMention: number]>([
  ['a message is unread', [rowOf('hi', 'ann')], {}, NOW, 0],
  ['a mention is an unread mention', [rowOf('hi', 'ann', { tags: toMe })], {}, NOW, NOW],
  ['@everyone is a mention if its author may use it', [rowOf('hi @everyone', 'owner')], {}, NOW, NOW],
  ['@everyone is not a mention if its author may not use it', [rowOf('hi @everyone', 'ann')], {}, NOW, 0],
  [
    'a mention in the second of joining counts',
    [rowOf('hi', 'ann', { ms: NOW_MS - 1_000, tags: toMe })],
    {},
    NOW - 1,
    NOW - 1,
  ],
  [
    'a mention from before joining is only a message',
    [rowOf('hi', 'ann', { ms: NOW_MS - 1_001, tags: toMe })],
    {},
    NOW - 2,
    0,
  ],
  ['an own message is ignored', [rowOf('hi', 'me')], {}, 0, 0],
  ['a message by a muted member is ignored', [rowOf('hi', 'muted')], {}, 0, 0],
  ['a message by a banned member is ignored', [rowOf('hi', 'banned')], {}, 0, 0],
  ['a reaction is ignored', [rowOf('hi', 'ann', { kind: 7 })], {}, 0, 0],
  [
    'a message deleted by its author is ignored',
    [rowOf('hi', 'ann'), rowOf('x', 'ann', { kind: 5, on: 'hi' })],
    {},
    0,
    0,
  ],
  [
    'a deletion by another member has no effect',
    [rowOf('hi', 'ann'), rowOf('x', 'ben', { kind: 5, on: 'hi' })],
    {},
    NOW,
    0,
  ],
  [
    'a message deleted by staff is ignored',
    [rowOf('hi', 'ann', { tags: toMe }), rowOf('x', 'owner', { kind: 5, on: 'hi' })],
    {},
    0,
    0,
  ],
  ['a flood is ignored', flood, {}, 0, 0],
  ['a lively conversation is unread', talk, {}, NOW, 0],
  [
    'messages by a crowd of newcomers are ignored',
    talk,
    { joinTimes: new Map([[ann, NOW_MS - 90_000_000]]) },
    NOW - 600,
    0,
  ],
  ['a post in a forum is unread', [rowOf('hi', 'ann', { tags: title })], { isForum: true }, NOW, 0],
  ['a reply in a forum is ignored', [rowOf('hi', 'ann')], { isForum: true }, 0, 0],
  ['an action of another member is unread', [], { happenings: [{ createdAt: NOW, author: ann }] }, NOW, 0],
  ['an action of the viewer is ignored', [], { happenings: [{ createdAt: NOW, author: me }] }, 0, 0],
])('channelActivity: %s', (_, rumors, more, latest, latestMention) =>
  expect(activityOf(rumors, more)).toMatchObject({ latest, latestMention }),
);

test('a message dated ahead is unread from that time on, unless that is hours away', () => {
  const ahead = [rowOf('soon', 'ann', { ms: NOW_MS + 10_000 }), rowOf('late', 'ann', { ms: NOW_MS + 7_200_000 })];
  expect(activityOf(ahead)).toMatchObject({ latest: 0, nextDueMs: NOW_MS + 10_000 });
  expect(activityOf(ahead, { nowMs: NOW_MS + 5_000 })).toMatchObject({ latest: NOW + 10 });
});
