import { expect, test } from 'vitest';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { npubEncode } from 'nostr-tools/nip19';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { foldGroupMessages } from './fold-group-messages.ts';
import { mergeEventsById, nextPageCursor, olderPageCursor } from './merge-events.ts';
import { pollMessage } from './poll-message.ts';

const DAY = 86_400;
const at = (...dates: number[]) => dates.map((created_at) => ({ created_at }));

test.each([
  ['nothing', [], undefined],
  ['one message', at(DAY), DAY],
  ['messages with a stray old one', at(3 * DAY, DAY, 3 * DAY + 1), 3 * DAY],
  ['messages with a gap of a few hours', at(DAY + 20_000, DAY), DAY],
])('olderPageCursor for %s', (_, events, cursor) => expect(olderPageCursor(events)).toBe(cursor));

test('nextPageCursor advances although a full page holds messages of one second only', () => {
  expect(nextPageCursor(at(7, 7, 7), 7)).toBe(6);
  expect(nextPageCursor(at(7, 5), 7)).toBe(5);
  expect(nextPageCursor([], 7)).toBe(6);
});

const message = (id: string, fields: Partial<TimelineMessage> = {}): TimelineMessage => ({
  id,
  pubkey: 'ann',
  kind: 9,
  created_at: 1,
  content: id,
  tags: [],
  ...fields,
});
const edited = (...former: string[]) => ({ tags: [['edited', '5', ...former]] });

test('mergeEventsById prefers signed copies and sorts events by time and id', () => {
  const [a, b] = [message('a', { sig: 'x' }), message('b')];
  expect(mergeEventsById([b, a, message('a'), message('c', { created_at: 0 })])).toEqual([
    message('c', { created_at: 0 }),
    a,
    b,
  ]);
});

test('the latest edit of a message applies, but no edit by another user', () => {
  const events = [
    message('first'),
    message('second', edited('first')),
    message('third', edited('second', 'first')),
    message('bobs', { pubkey: 'bob' }),
    message('forged', edited('bobs')),
  ];
  for (const known of [events, events.toReversed(), events.toSpliced(1, 1)]) {
    const { currentIdOf, messages } = foldGroupMessages(known, [9], { formerAuthors: { second: 'ann' } });
    expect(new Set(messages.map(({ id }) => id))).toEqual(new Set(['third', 'bobs', 'forged']));
    expect(['first', 'second', 'bobs'].map(currentIdOf)).toEqual(['third', 'third', 'bobs']);
  }
});

test.each([
  ['not known', undefined],
  ['another user', 'bob'],
])('an edit does not replace a deleted message whose author is %s', (_, author) => {
  const { currentIdOf } = foldGroupMessages([message('forged', edited('old'))], [9], {
    formerAuthors: author ? { old: author } : {},
  });
  expect(currentIdOf('old')).toBe('old');
});

test('a moderator’s deletion applies only in the moderator’s own group', () => {
  const id = 'a'.repeat(64);
  const deletion = (h: string) =>
    message(h, {
      kind: 9005,
      pubkey: 'mod',
      tags: [
        ['h', h],
        ['e', id],
      ],
    });
  const kept = (h: string) => foldGroupMessages([message(id, { tags: [['h', 'shed']] }), deletion(h)], [9]).messages;
  expect([kept('attic').length, kept('shed').length]).toEqual([1, 0]);
});

test('an admin’s deletion applies only in the admin’s own group', () => {
  const id = 'a'.repeat(64);
  const deletion = message('b', { kind: 5, pubkey: 'mod', tags: [['e', id]] });
  const isAdmin = (pubkey: string, groupId = '') => pubkey === 'mod' && groupId === 'shed';
  const kept = (h: string) =>
    foldGroupMessages([message(id, { tags: [['h', h]] }), deletion], [9], { isAdmin }).messages.length;
  expect([kept('attic'), kept('shed')]).toEqual([1, 0]);
});

test('pollMessage adds tags for the users and emoji in its question', () => {
  const ben = 'b'.repeat(64);
  const poll = pollMessage(
    {
      question: ` Tea, nostr:${npubEncode(ben)} :cup: ? `,
      options: [{ id: 'a', label: 'Yes' }],
      pollType: 'singlechoice',
      durationDays: 0,
    },
    {
      relayUrl: 'wss://relay.example' as RelayUrl,
      groupId: 'kitchen',
      me: 'a'.repeat(64),
      emojis: [{ shortcode: 'cup', url: 'https://media.example/cup.png' }],
    },
  );
  expect(poll.tags?.map(([name, value]) => `${name} ${value}`)).toEqual([
    'h kitchen',
    `p ${ben}`,
    'emoji cup',
    'option a',
    'polltype singlechoice',
    `alt Poll: ${poll.content}`,
    'relay wss://relay.example',
  ]);
});
