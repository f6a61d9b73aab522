import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { foldGroupTimeline } from './fold-group-timeline.ts';
import {
  groupThreadReplyTags,
  isThreadOnlyMessage,
  parseSentFromThread,
  threadRootIdOf,
  threadRootOrSelf,
  velkThreadReplyTags,
} from '#src/chat/timeline/fold/thread-tags.ts';
import { parseVelkSystemEvent, tallyVelkVotes, velkChannelType } from './velk-channels.ts';

const hex = (digit: string) => digit.repeat(64);
const event = (id: string, tags: string[][] = [], more: Partial<TimelineMessage> = {}): TimelineMessage => ({
  id: hex(id),
  pubkey: 'ann',
  kind: 9,
  created_at: 1,
  content: id,
  tags,
  ...more,
});
const [root, reply] = [
  ['e', hex('a'), '', 'root'],
  ['e', hex('b'), '', 'reply'],
];

test.each<[string, TimelineMessage, string | undefined, string, boolean]>([
  ['a message', event('1'), undefined, '1', false],
  ['a message with only a root tag', event('1', [root]), undefined, '1', false],
  ['a reply in a thread', event('1', [root, reply]), 'a', 'a', true],
  ['a reply with only a parent', event('1', [reply]), 'b', 'b', true],
  ['a reply with two parents', event('1', [reply, ['e', hex('c'), '', 'reply']]), 'c', 'c', true],
  ['a reply that is broadcast to the channel', event('1', [reply, ['broadcast', '1']]), 'b', 'b', false],
  ['a comment', event('1', [['E', hex('d')]], { kind: 1111 }), 'd', '1', true],
  ['a comment without a root', event('1', [], { kind: 1111 }), undefined, '1', true],
])('threadRootIdOf finds the thread of %s', (_, message, rootId, opens, isHidden) => {
  expect(threadRootIdOf(message)).toBe(rootId && hex(rootId));
  expect(threadRootOrSelf(message)).toBe(hex(opens));
  expect(isThreadOnlyMessage(message)).toBe(isHidden);
});

test('thread reply tags name the thread root and the parent once', () => {
  expect(groupThreadReplyTags(event('1', [root, reply]), 'g', 'wss://r.example')).toEqual([
    ['h', 'g'],
    ['e', hex('a'), '', 'root'],
    ['e', hex('1'), '', 'reply'],
    ['q', hex('1'), 'wss://r.example', 'ann'],
    ['p', 'ann'],
  ]);
  expect(velkThreadReplyTags(event('1', [root, reply]), 'c')).toEqual([
    ['p', 'ann'],
    ['h', 'c'],
    ['e', hex('a'), '', 'root'],
    ['e', hex('1'), '', 'reply'],
  ]);
});

test.each([
  [[hex('A')], { rootId: hex('A') }],
  [[hex('a'), ' so it was '], { rootId: hex('a'), excerpt: 'so it was' }],
  [[hex('a'), ' '], { rootId: hex('a') }],
  [[hex('a'), '', ''], undefined],
  [['a'], undefined],
])('parseSentFromThread reads the tag values %j', (values, expected) =>
  expect(parseSentFromThread([['velk:sent-from-thread', ...values]])).toEqual(expected),
);

const edit = (id: string, target: string, more: Partial<TimelineMessage> = {}) =>
  event(id, [['e', hex(target)]], { kind: 40003, created_at: 5, ...more });

test('foldGroupTimeline applies edits and deletions, and groups replies by their root', () => {
  const image = ['imeta', 'url https://a.example/x.png'];
  const events = [
    event('2', [image, ['t', 'x'], ['edited', '1']]),
    event('1'),
    event('3', [reply, ['broadcast', '1']], { created_at: 2 }),
    event('4', [reply]),
    event('5'),
    event('6', [['e', '', '', 'reply']]),
    edit('7', '2', { content: 'older', created_at: 4 }),
    edit('8', '2', { content: 'newest' }),
    edit('9', '2', { content: 'not mine', created_at: 6, pubkey: 'eve' }),
    edit('0', '1', { content: 'deleted edit' }),
    event(
      'f',
      [
        ['e', hex('5')],
        ['e', hex('0')],
        ['e', 'x'],
      ],
      { kind: 9005, pubkey: 'relay' },
    ),
  ];
  const { timeline, repliesByRoot, deletedIds } = foldGroupTimeline(events, [9]);
  expect(timeline.map(({ content }) => content)).toEqual(['1', 'newest', '6', '3']);
  expect(timeline[1]?.tags).toEqual([
    ['t', 'x'],
    ['edited', '5'],
  ]);
  expect([...repliesByRoot].map(([id, replies]) => [id, replies.map(({ content }) => content)])).toEqual([
    [hex('b'), ['4', '3']],
  ]);
  expect(deletedIds).toEqual(new Set([hex('5'), hex('0')]));

  const again = foldGroupTimeline(events.toReversed(), [9]);
  expect(again.timeline.every((message, index) => message === timeline[index])).toBe(true);
});

test.each([
  ['{"type":"topic_changed","topic":"cats","ttl_seconds":"5"}', { type: 'topic_changed', topic: 'cats' }],
  ['null', undefined],
  ['{"type":1}', undefined],
  ['{', undefined],
])('parseVelkSystemEvent reads %s', (content, expected) =>
  expect(parseVelkSystemEvent(event('1', [], { kind: 40099, content }))).toEqual(expected),
);

test.each([
  [[['t', 'forum']], 'forum'],
  [[['t', 'announcements'], ['hidden']], 'dm'],
  [[['t', 'announcements']], 'stream'],
])('velkChannelType reads the tags %j', (tags, type) => expect(velkChannelType({ tags })).toBe(type));

test('tallyVelkVotes counts only the newest vote of each user', () => {
  const vote = (id: string, pubkey: string, content: string, created_at = 1) =>
    event(id, [['e', hex('a')]], { kind: 45002, pubkey, content, created_at });
  const votes = [vote('1', 'me', ' + ', 2), vote('2', 'me', '-'), vote('3', 'ben', '-'), vote('4', 'cat', '+1')];
  expect([...tallyVelkVotes(votes, 'me')]).toEqual([
    [hex('a'), { up: 1, down: 1, mine: { eventId: hex('1'), value: '+' } }],
  ]);
});
