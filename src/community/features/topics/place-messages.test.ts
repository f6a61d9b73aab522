import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { type Placing, transportWithTopics } from './place-messages.ts';
import type { TopicMoves } from './topic-moves.ts';

const message = (id: string, channel: string, secs: number) =>
  ({ id, kind: 9, created_at: secs, pubkey: 'ann', content: id, tags: [['channel', channel]] }) as TimelineMessage;
const transport = (messages: readonly TimelineMessage[], more: Partial<TimelineTransport> = {}): TimelineTransport => ({
  messages,
  isLoading: false,
  canWrite: true,
  canModerate: false,
  ...more,
});

const MOVES = new Map([
  ['gone', { source: 'here', destinations: ['there'] }],
  ['old', { source: 'there', destinations: ['here'] }],
  ['young', { source: 'there', destinations: ['here', 'there'] }],
  ['answer', { source: 'there', destinations: ['here', 'there'] }],
]) as unknown as TopicMoves;
const THERE = [
  message('old', 'there', 1),
  message('young', 'there', 4),
  // It is shown only in its thread, here as well.
  {
    ...message('answer', 'there', 4),
    kind: 1111,
    tags: [
      ['channel', 'there'],
      ['E', 'young'],
    ],
  },
];
const OWN = [message('first', 'here', 2), message('gone', 'here', 3), message('last', 'here', 5)];

test.each<[string, Partial<Placing>, Partial<TimelineTransport>, string]>([
  ['among the others by time', {}, {}, 'old first young last'],
  ['and keeps those named in the URL', { named: ['gone'] }, {}, 'old first gone young last'],
  ['as far back as the channel is loaded', { span: { from: 2 } }, { hasMore: true }, 'first young last'],
  ['from the beginning once the whole channel is loaded', { span: { from: 2 } }, {}, 'old first young last'],
  ['except those quarantined in their own channel', { quarantined: 'old' } as object, {}, 'first young last'],
])('transportWithTopics places moved messages %s', (_, placing, more, texts) => {
  const { quarantined } = placing as { readonly quarantined?: string };
  const arrivals = [
    {
      messages: THERE,
      replies: [],
      transport: transport(THERE, {
        replyCountFor: () => 7,
        ...(quarantined && { quarantinedIds: new Set([quarantined]) }),
      }),
    },
  ];
  const all = { arrivals, channelId: 'here' as ChannelId, moves: MOVES, named: [], span: undefined, ...placing };
  const merged = transportWithTopics(transport(OWN, { replyCountFor: () => 1, ...more }), all);
  expect(merged.messages.map(({ id }) => id).join(' ')).toBe(texts);
  // Counts come from the channel in which a message was written.
  expect([merged.replyCountFor?.('young'), merged.replyCountFor?.('last')]).toEqual([7, 1]);
});
