import { beforeEach, expect, test, vi } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { idOf, NOW_MS, personOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { DEFAULT_SPAM_POLICY } from '#src/community/sync/rows/spam/spam-policy.ts';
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
    firstSeen: undefined,
    pauseSince: undefined,
    policy: DEFAULT_SPAM_POLICY,
    quarantine: new Set(),
    hidden: [],
    foldedMs: NOW_MS,
    ...more,
  });

test('what was spam once stays folded away, but never what staff or the viewer wrote', () => {
  const rows = ['ann', 'owner', 'me'].map((author) => rowOf(`by ${author}`, author));
  const quarantine = new Set<string>(rows.map(({ rumorId }) => rumorId));
  const { messages, quarantined, spam } = fold(rows, { quarantine, firstSeen: new Map() });
  expect([messages.length, [...quarantined]]).toEqual([3, [idOf('by ann')]]);
  expect(spam).toMatchObject([{ content: 'by ann' }]);
  // Before it is known who is new, nothing is remembered.
  expect(fold(rows, { quarantine }).spam).toEqual([]);
});

test('a paused community folds away what members write, and remembers none of it as spam', () => {
  const { paused, quarantined, spam } = fold([rowOf('hi', 'ann')], { pauseSince: 1 });
  expect([[...paused], [...quarantined], spam]).toEqual([[idOf('hi')], [idOf('hi')], []]);
});

test('what the viewer is deleting is gone at once', () => {
  expect(fold([rowOf('hi', 'me')], { hidden: [idOf('hi')] }).messages).toEqual([]);
});

test.each([
  ['a message dated ahead', rowOf('later', 'ann', { ms: NOW_MS + 60_000 }), NOW_MS + 55_000],
  ['a message that disappears', rowOf('x', 'ann', { tags: [['expiration', `${NOW_MS / 1000 + 9}`]] }), NOW_MS + 9_000],
  ['nothing', rowOf('hi', 'ann'), undefined],
])('looks different by itself for %s', (_, row, nextChangeMs) => expect(fold([row]).nextChangeMs).toBe(nextChangeMs));
