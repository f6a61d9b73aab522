import { expect, test } from 'vitest';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { messageChannelId } from '../../topics/topic-moves.ts';
import { buildPulseFeed, dedupeFeedSections, pickOpeningMessage } from './pulse-feed.ts';
import { walkChannelRanges } from './walk-channel-ranges.ts';

const hex = (char: string) => char.repeat(64);
const [ROOF, SHED, MUTED] = ['a', 'b', 'c'].map(hex) as [ChannelId, ChannelId, ChannelId];
const ME = hex('1');
const NOW = 1_790_000_000;
const HOUR = 3_600;

interface Said {
  readonly by?: string;
  readonly hoursAgo?: number;
  readonly in?: ChannelId;
  readonly answers?: string;
  readonly thread?: string;
  readonly tags?: string[][];
}
const say = (char: string, { answers, by = '2', hoursAgo = 1, in: place = ROOF, tags = [], thread }: Said = {}) =>
  ({
    id: hex(char),
    pubkey: hex(by),
    created_at: NOW - hoursAgo * HOUR,
    kind: thread ? COMMENT_KIND : CHAT_MESSAGE_KIND,
    content: '',
    tags: [
      ['channel', place],
      ...(answers ? [['q', hex(answers)]] : []),
      ...(thread ? [['E', hex(thread)]] : []),
      ...tags,
    ],
  }) as TimelineMessage;

const feedOf = (...messages: readonly TimelineMessage[]) =>
  buildPulseFeed({
    now: NOW,
    window: 24 * HOUR,
    messages,
    self: ME,
    channelIds: new Set([ROOF, SHED]),
    isFollowed: () => false,
    topicsOf: (message) => [messageChannelId(message)!],
    readAt: () => 0,
  });
const talks = (...messages: readonly TimelineMessage[]) =>
  feedOf(...messages)
    .latest.map((each) => each.messages.map(({ id }) => id[0]).join(''))
    .sort();

test.each<[string, readonly TimelineMessage[], readonly string[]]>([
  ['a reply belongs to the same discussion', [say('d', { hoursAgo: 2 }), say('e', { answers: 'd' })], ['de']],
  [
    'replies to the same missing message belong together',
    [say('d', { answers: 'f', hoursAgo: 2 }), say('e', { answers: 'f' })],
    ['de'],
  ],
  [
    'a thread reply in another channel is a separate discussion',
    [say('d', { hoursAgo: 2 }), say('e', { thread: 'd', in: SHED })],
    ['d', 'e'],
  ],
  [
    'two messages that quote each other belong together',
    [say('d', { answers: 'e', hoursAgo: 2 }), say('e', { answers: 'd' })],
    ['de'],
  ],
  ['a channel outside channelIds is ignored', [say('d', { in: MUTED })], []],
  ['a discussion before the time window is ignored', [say('d', { hoursAgo: 30 })], []],
])('buildPulseFeed: %s', (_, messages, expected) => {
  expect(talks(...messages)).toEqual(expected);
});

test('a discussion that continues after hours is both missed and revived, and shown once', () => {
  const feed = feedOf(
    say('d', { hoursAgo: 9, by: '1' }),
    say('e', { hoursAgo: 2, answers: 'd' }),
    say('f', { by: '1' }),
  );
  expect(feed.revived.map(({ continuation }) => continuation?.id)).toEqual([hex('e')]);
  expect(feed.missed.map(({ unreadCount }) => unreadCount)).toEqual([1]);
  const { hot, missed, revived } = dedupeFeedSections(feed);
  expect([missed.length, revived.length, hot.length]).toEqual([1, 0, 0]);
  const all = missed[0]!.messages;
  expect(pickOpeningMessage(all, NOW - 24 * HOUR, NOW, ME, () => 0)?.id).toBe(hex('e'));
  expect(pickOpeningMessage(all, NOW - 24 * HOUR, NOW, ME, () => NOW)?.id).toBe(hex('e'));
});

test('voice messages are listed, unless they have a content warning', () => {
  const voice = [['imeta', 'url https://media.example/a', 'm audio/ogg']];
  const warned = [...voice, ['content-warning', '']];
  expect(feedOf(say('d', { tags: voice }), say('e', { tags: warned })).audio.map(({ message }) => message.id)).toEqual([
    hex('d'),
  ]);
});

test('walkChannelRanges halves long ranges until its budget is spent', async () => {
  const all = Array.from({ length: 40 }, (_, at) => ({ rumorId: String(at) as EventId, ms: at * 1000 }) as PlainRumor);
  const query = async (_: ChannelId, { limit, since, until }: { since: number; until: number; limit: number }) => {
    const events = all.filter(({ ms }) => ms >= since * 1000 && ms <= until * 1000);
    return events.length > limit ? { events: [], complete: false } : { events, complete: true };
  };
  const walk = (budget: number) =>
    walkChannelRanges([ROOF], { since: 0, until: 39 }, query, new AbortController().signal, budget, 10);
  const whole = await walk(7);
  expect([whole.rows.get(ROOF)?.length, whole.isLimited]).toEqual([40, false]);
  const part = await walk(4);
  expect(part.isLimited).toBe(true);
  expect(part.rows.get(ROOF)?.map(({ ms }) => ms / 1000)).toContain(39);
});
