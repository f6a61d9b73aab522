import { beforeEach, expect, test, vi } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { idOf, NOW_MS, personOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { DEFAULT_SPAM_POLICY } from '#src/community/sync/rows/spam/spam-policy.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityMessageRules } from './community-message-rules.ts';
import { type ChannelFoldInput, foldChannel } from './fold-channel.ts';

beforeEach(() => void vi.useFakeTimers({ now: NOW_MS, toFake: ['Date'] }));

const state = controlStateWith({ ownerHex: personOf('owner') });
const community = { id: new Uint8Array(32), heldRoots: [], privateChannels: [], rootEpoch: 0n } as unknown as Community;
const viewer = personOf('me');

const fold = (rows: ChannelFoldInput['rows'], more: Partial<ChannelFoldInput> = {}) =>
  foldChannel({
    rows,
    community,
    state,
    channelIdHex: idOf('channel') as string as ChannelId,
    publicUntil: undefined,
    rules: communityMessageRules(community, state, viewer),
    guestbook: { timeouts: new Map(), nowMs: NOW_MS },
    viewer,
    pauseSince: undefined,
    policy: DEFAULT_SPAM_POLICY,
    nearby: [],
    hidden: [],
    foldedMs: NOW_MS,
    ...more,
  });

const guestbook = { timeouts: new Map(), nowMs: NOW_MS, history: new Map() };

/** Nearly identical messages, written within two seconds: first by several people in turn, then by one alone. */
const rush = Array.from({ length: 600 }, (_, index) =>
  rowOf(`rush ${index}`, index < 500 ? `p${index % 3}` : 'p0', {
    content: `Message ${index} of the storm`,
    ms: NOW_MS - 2_000 + index * 3,
  }),
);

test.each([
  ['all', rush, []],
  ['the newest', rush.slice(-100), rush.slice(0, -100)],
  ['some unordered', rush.slice(200, 350).toReversed(), rush.toReversed()],
])('a busy conversation is shown completely if %s messages are loaded', (_, rows, nearby) => {
  const { messages, quarantined } = fold(rows, { nearby });
  expect(messages.map(({ rumorId }) => rumorId).toSorted()).toEqual(rows.map(({ rumorId }) => rumorId).toSorted());
  expect(quarantined).toEqual(new Set());
});

const WORDS =
  'rain gust cable mast roof bolt rope valve lamp gull ladder fuse tar rust sail copper we saw the and old new red of from with some left over near two by'.split(
    ' ',
  );

test('a long flood is judged the same way by devices that have loaded different parts of it', () => {
  const flood = Array.from({ length: 3_500 }, (_, index) =>
    rowOf(`flood ${index}`, `new ${index % 5}`, {
      content: [0, 2, 4, 6, 8]
        .map((place) => WORDS[parseInt(idOf(`${index}`).slice(place, place + 2), 16) % 32])
        .join(' '),
      // Starts fast and continues slowly.
      ms: NOW_MS - 13_000_000 + (index < 2_000 ? index * 500 : 1_000_000 + (index - 2_000) * 8_000),
    }),
  );
  const joined = (member: Pubkey, ms: number) => [member, [{ ms, fromSnapshot: false }]] as const;
  const newcomers = new Set(flood.map(({ author }) => author));
  const history = new Map([
    joined(personOf('ann'), 0),
    ...Array.from(newcomers, (author) => joined(author, flood[0]!.ms - 60_000)),
  ]) as unknown as GuestbookHistory;
  const verdicts = [flood.slice(0, -100), flood.slice(-1_100, -100)].map(
    (nearby) => fold(flood.slice(-100), { guestbook: { ...guestbook, history }, nearby }).quarantined,
  );
  expect(verdicts[1]).toEqual(verdicts[0]);
});

test('spam is reported only with complete data, and never by staff or the viewer', () => {
  const rows = ['ann', 'owner', 'me'].flatMap((author) =>
    Array.from({ length: 8 }, (_, index) => rowOf(`${author} ${index}`, author, { content: `Buy ${author} gold` })),
  );
  const byAnn = new Set(rows.slice(0, 8).map(({ rumorId }) => rumorId));
  expect(fold(rows, { guestbook })).toMatchObject({ quarantined: byAnn, spam: byAnn });
  expect(fold(rows).spam).toBeUndefined();
  expect(fold(rows, { guestbook, nearby: undefined }).spam).toBeUndefined();
});

test('a paused community folds new messages, and does not report them as spam', () => {
  const { paused, quarantined, spam } = fold([rowOf('hi', 'ann')], { guestbook, pauseSince: 1 });
  expect([[...paused], [...quarantined], spam]).toEqual([[idOf('hi')], [idOf('hi')], new Set()]);
});

test('a message that the viewer is deleting disappears immediately', () => {
  expect(fold([rowOf('hi', 'me')], { hidden: [idOf('hi')] }).messages).toEqual([]);
});

test.each([
  ['a message dated ahead', rowOf('later', 'ann', { ms: NOW_MS + 60_000 }), NOW_MS + 55_000],
  ['a message that disappears', rowOf('x', 'ann', { tags: [['expiration', `${NOW_MS / 1000 + 9}`]] }), NOW_MS + 9_000],
  ['nothing', rowOf('hi', 'ann'), undefined],
])('foldChannel returns the time of the next change for %s', (_, row, nextChangeMs) =>
  expect(fold([row]).nextChangeMs).toBe(nextChangeMs),
);
