import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { idOf, NOW_MS, personOf, rowOf } from '../chat-row.fixture.ts';
import type { ChatRow } from '../types.ts';
import {
  detectChatFlood,
  type FloodOptions,
  screenChat,
  screenChatSpam,
  type Span,
  spamSpansAt,
} from './detect-chat-flood.ts';
import { floodShape } from './flood-shape.ts';
import { DEFAULT_SPAM_POLICY, spamPolicyFor } from './spam-policy.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

interface Talk {
  readonly count: number;
  readonly by?: readonly string[];
  readonly text?: (index: number) => string;
  readonly everyMs?: number;
  readonly fromMs?: number;
  readonly tags?: string[][];
}

/** Returns `count` messages, written by these people in turn. */
const talk = ({ count, by = ['eve'], text = () => 'buy gold', everyMs = 1_000, fromMs = 0, tags }: Talk): ChatRow[] =>
  Array.from({ length: count }, (_, index) => {
    const ms = NOW_MS + fromMs + index * everyMs;
    return rowOf(`${fromMs} ${index}`, by[index % by.length]!, { content: text(index), ms, tags });
  });

const flagged = (rows: readonly ChatRow[], options?: FloodOptions) => detectChatFlood(rows, options).flagged.size;
const seenBefore = (...people: string[]) => new Map(people.map((person) => [personOf(person), NOW_MS - 24 * HOUR]));

test.each([
  ['Win 100 COINS at https://a.example/x?y!', 'win # coins at @'],
  ['Join us! x7k2p', 'join us!#'],
  ['s\u200boooo   goooood', 'so god'],
])('floodShape normalises %j', (text, shape) => expect(floodShape(text)).toBe(shape));

const LONG = 'everybody who joins our lovely new channel today gets two free tickets';
const variations = ['lovely', 'great', 'funny', 'little'];
const chatter = (index: number) =>
  `w${'abcdefghijklmnopqrstuvwxyz'[index % 26]}x${'abcdefg'[index % 7]} ${'so we say '.repeat(index % 3)}`;

test.each<[string, number, Talk, FloodOptions?]>([
  ['eight copies by one person', 8, { count: 8 }],
  ['seven', 0, { count: 7 }],
  ['eight over an hour', 0, { count: 8, everyMs: 8 * MINUTE }],
  ['eight by three newcomers', 8, { count: 8, by: ['eve', 'mia', 'zoe'] }],
  [
    'eight by three known members',
    0,
    { count: 8, by: ['ann', 'ben', 'cat'] },
    { firstSeen: seenBefore('ann', 'ben', 'cat') },
  ],
  ['one word 23 times', 0, { count: 23, text: () => 'yes' }],
  ['one word 24 times', 24, { count: 24, text: () => 'yes' }],
  [
    'one word 35 times with the relaxed policy',
    0,
    { count: 35, text: () => 'yes' },
    { policy: spamPolicyFor('relaxed') },
  ],
  [
    'a long text by three known members',
    4,
    { count: 4, by: ['ann', 'ben', 'cat'], text: () => LONG, everyMs: 15 * MINUTE },
    { firstSeen: seenBefore('ann', 'ben', 'cat') },
  ],
  [
    'a long text with one word changed',
    4,
    { count: 4, by: ['ann', 'ben', 'cat'], text: (index) => LONG.replace('lovely', variations[index]!) },
  ],
  ['a long text by two members', 0, { count: 4, by: ['ann', 'ben'], text: () => LONG }],
  [
    'eight from a bridged network',
    0,
    { count: 8, tags: [['proxy', 'x']] },
    { policy: spamPolicyFor('standard', true) },
  ],
  ['eight by the viewer', 0, { count: 8 }, { self: personOf('eve') }],
  ['eight by staff', 0, { count: 8 }, { staff: () => true }],
  ['random keystrokes', 12, { count: 12, text: (index) => 'asasas'.slice(index % 3), everyMs: 5 * MINUTE }],
])('detectChatFlood counts copies: %s', (_, expected, written, options) =>
  expect(flagged(talk(written), options)).toBe(expected),
);

test('all messages of a flooding account from its first to its last copy are flagged', () => {
  const rows = [...talk({ count: 8 }), rowOf('in between', 'eve', { ms: NOW_MS + 3_500 })];
  expect(flagged(rows.sort((a, b) => a.ms - b.ms))).toBe(9);
});

test('an account that the viewer answered is not flagged, but one that only staff answered is', () => {
  const spam = [...talk({ count: 8 }), ...talk({ count: 8, by: ['zoe'], fromMs: 10 * MINUTE })];
  const rows = [
    ...spam,
    rowOf('answer', 'me', { on: '0 0', ms: NOW_MS + HOUR }),
    rowOf('warning', 'mod', { tags: [['p', personOf('zoe')]], ms: NOW_MS + HOUR }),
    rowOf('thanks', 'me', { tags: [['p', personOf('mod')]], ms: NOW_MS + HOUR }),
  ];
  const { flagged: spammed, trusted } = detectChatFlood(rows, {
    self: personOf('me'),
    staff: (member) => member === personOf('mod'),
  });
  expect(trusted).toEqual(new Set(['me', 'eve', 'mod'].map(personOf)));
  expect(spammed).toEqual(new Set(spam.slice(8).map(({ rumorId }) => rumorId)));
});

const crowd = 'stuvwxyz'.split('');
const regulars = talk({ count: 5, by: ['ann', 'ben'], text: chatter, everyMs: HOUR, fromMs: -10 * HOUR });

test.each<[string, number, Talk, FloodOptions?]>([
  ['eight new accounts within two minutes', 8, { count: 8, by: crowd, everyMs: 10_000 }],
  ['eight new accounts over hours', 40, { count: 40, by: crowd, everyMs: 6 * MINUTE }],
  ['one new account with 30 messages in a minute', 30, { count: 30, everyMs: 2_000 }],
  ['two known members at the same rate', 0, { count: 30, by: ['ann', 'ben'], everyMs: 2_000 }],
  ['eight new accounts with the relaxed policy', 0, { count: 40, by: crowd }, { policy: spamPolicyFor('relaxed') }],
])('detectChatFlood counts messages by newcomers: %s', (_, expected, written, options) => {
  expect(flagged([...regulars, ...talk({ text: chatter, ...written })], options)).toBe(expected);
});

const joined = (ms: number, ...people: string[]) => people.map((person) => [personOf(person), ms] as const);

test.each<[string, number, Map<Pubkey, number> | undefined]>([
  ['as harmless if their join times are unknown', 0, undefined],
  ['as harmless if they joined more than a day ago', 0, new Map(joined(NOW_MS - 25 * HOUR, 'ann', ...crowd))],
  ['as spam if they have just joined', 8, new Map([...joined(0, 'ann'), ...joined(NOW_MS, ...crowd)])],
])('screenChat judges eight authors within two minutes %s', (_, expected, joinTimes) => {
  const written = { count: 8, by: crowd, everyMs: 10_000 };
  const rows = [
    ...talk({ count: 5, by: ['ann'], text: chatter, fromMs: -HOUR }),
    ...talk({ ...written, text: chatter }),
  ];
  expect(screenChat(rows, { joinTimes }).flagged.size).toBe(expected);
  expect(screenChat(talk({ count: 8 }), { joinTimes }).flagged.size).toBe(8);
});

test('screenChat judges a message the same way, whatever else is loaded from other times', () => {
  const [{ startMs, endMs }] = spamSpansAt(NOW_MS) as [Span, ...Span[]];
  const lonely = talk({ count: 600, everyMs: 3, text: (index) => `Gust ${index} has passed` });
  const others = talk({
    count: 20,
    by: ['ann', 'ben'],
    fromMs: startMs - NOW_MS - MINUTE,
    text: () => 'Gust 0 has passed',
  });
  const answer = rowOf('answer', 'me', { on: '0 5', ms: endMs });
  const alone = screenChat(lonely, { self: personOf('me') }).flagged;
  const among = screenChat([...others, ...lonely, answer], { self: personOf('me') }).flagged;
  expect(alone.size).toBe(600);
  expect(lonely.filter(({ rumorId }) => !among.has(rumorId))).toEqual([]);
});

test('screenChatSpam ignores the order of messages, and caches its result for each viewer', () => {
  const rows = [...talk({ count: 8 }), rowOf('reaction', 'eve', { kind: 7, content: 'buy gold' })].reverse();
  const screen = (self?: Pubkey) => screenChatSpam(rows, { self, policy: DEFAULT_SPAM_POLICY });
  const spam = screen();
  expect(spam.size).toBe(8);
  expect(spam.has(idOf('reaction'))).toBe(false);
  expect(screen()).toBe(spam);
  expect(screen(personOf('eve')).size).toBe(0);
});
