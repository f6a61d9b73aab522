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
  ['a message', [rowOf('hi', 'ann')], {}, NOW, 0],
  ['a mention', [rowOf('hi', 'ann', { tags: toMe })], {}, NOW, NOW],
  ['@everyone by who may', [rowOf('hi @everyone', 'owner')], {}, NOW, NOW],
  ['@everyone by who may not', [rowOf('hi @everyone', 'ann')], {}, NOW, 0],
  [
    'a mention in the second of joining',
    [rowOf('hi', 'ann', { ms: NOW_MS - 1_000, tags: toMe })],
    {},
    NOW - 1,
    NOW - 1,
  ],
  ['a mention from before', [rowOf('hi', 'ann', { ms: NOW_MS - 1_001, tags: toMe })], {}, NOW - 2, 0],
  ['an own message', [rowOf('hi', 'me')], {}, 0, 0],
  ['a muted member', [rowOf('hi', 'muted')], {}, 0, 0],
  ['a banned member', [rowOf('hi', 'banned')], {}, 0, 0],
  ['a reaction', [rowOf('hi', 'ann', { kind: 7 })], {}, 0, 0],
  ['what its author deleted', [rowOf('hi', 'ann'), rowOf('x', 'ann', { kind: 5, on: 'hi' })], {}, 0, 0],
  ['what somebody else deleted', [rowOf('hi', 'ann'), rowOf('x', 'ben', { kind: 5, on: 'hi' })], {}, NOW, 0],
  ['what staff deleted', [rowOf('hi', 'ann', { tags: toMe }), rowOf('x', 'owner', { kind: 5, on: 'hi' })], {}, 0, 0],
  ['a flood', flood, {}, 0, 0],
  ['a lively talk', talk, {}, NOW, 0],
  ['a crowd that nobody knew', talk, { joinTimes: new Map([[ann, NOW_MS - 90_000_000]]) }, NOW - 600, 0],
  ['a post in a forum', [rowOf('hi', 'ann', { tags: title })], { isForum: true }, NOW, 0],
  ['an answer in a forum', [rowOf('hi', 'ann')], { isForum: true }, 0, 0],
  ['what others have done', [], { happenings: [{ createdAt: NOW, author: ann }] }, NOW, 0],
  ['what the reader has done', [], { happenings: [{ createdAt: NOW, author: me }] }, 0, 0],
])('%s', (_, rumors, more, latest, latestMention) =>
  expect(activityOf(rumors, more)).toMatchObject({ latest, latestMention }),
);

test('a message dated ahead waits for its time, unless that is hours away', () => {
  const ahead = [rowOf('soon', 'ann', { ms: NOW_MS + 10_000 }), rowOf('late', 'ann', { ms: NOW_MS + 7_200_000 })];
  expect(activityOf(ahead)).toMatchObject({ latest: 0, nextDueMs: NOW_MS + 10_000 });
  expect(activityOf(ahead, { nowMs: NOW_MS + 5_000 })).toMatchObject({ latest: NOW + 10 });
});
