import { nowSeconds } from '#src/core/clock.ts';
import { expect, test, vi } from 'vitest';
import type { CalendarEventInput, PollVote, TimelineMessage } from '../types.ts';
import { buildPollTags } from './build-poll-tags.ts';
import { calendarEventTags } from './calendar-event-tags.ts';
import {
  calendarStartSeconds,
  dedupeCalendarEvents,
  isCalendarEventCurrent,
  parseCalendarEvent,
  tallyRsvps,
} from './calendar-events.ts';
import { formatPollEndsIn, isPollEnded } from './poll-end.ts';
import { parsePollTags, tallyPollVotes } from './polls.ts';

const options = [
  { id: 'a', label: 'Tea' },
  { id: 'b', label: 'Coffee' },
];

test('parsePollTags reads the tags that buildPollTags returns, and ignores invalid ones', () => {
  vi.useFakeTimers({ now: 1_000_000, toFake: ['Date'] });
  const tags = buildPollTags(
    'What now?',
    [{ id: 'a', label: ' Tea ' }, options[1]!],
    'multiplechoice',
    2,
    nowSeconds(),
  );
  vi.useRealTimers();
  expect(parsePollTags({ tags })).toEqual({ options, pollType: 'multiplechoice', endsAt: 1_000 + 2 * 86_400 });
  expect(tags.at(-1)).toEqual(['alt', 'Poll: What now?']);
  expect(buildPollTags('', [], 'singlechoice', 0, nowSeconds()).map(([name]) => name)).toEqual(['polltype', 'alt']);
  const odd = [
    ['option', 'a'],
    ['option', '', 'x'],
    ['polltype', 'MultipleChoice'],
    ['endsAt', '12x'],
    ['endsAt', 'x'],
  ];
  expect(parsePollTags({ tags: odd })).toEqual({ options: [], pollType: 'singlechoice', endsAt: 12 });
});

test('tallyPollVotes counts the latest vote of each user up to the end of the poll', () => {
  const vote = (pubkey: string, ms: number, ...optionIds: string[]): PollVote => ({ pubkey, ms, optionIds });
  const votes = [
    vote('ann', 2, 'b'),
    vote('ann', 1, 'a'),
    vote('ben', 10_000, 'a', 'b', 'b'),
    vote('cat', 10_001, 'a'),
    vote('me', 3, 'gone'),
  ];
  const pollType = 'multiplechoice';
  expect(tallyPollVotes(votes, { options, pollType, endsAt: 10 }, 'me')).toEqual({
    counts: new Map([
      ['a', 1],
      ['b', 2],
    ]),
    totalVoters: 3,
    myVote: new Set(),
  });
  expect(tallyPollVotes(votes, { options, pollType }).totalVoters).toBe(4);
  // Any client can name all options.
  const single = tallyPollVotes([vote('me', 1, 'gone', 'b', 'a')], { options, pollType: 'singlechoice' }, 'me');
  expect([[...single.counts.values()], single.myVote]).toEqual([[0, 1], new Set(['b'])]);
});

test.each([
  [30, 'in 1m'],
  [3_600, 'in 1h'],
  [2 * 3_600 - 1, 'in 2h'],
  [7 * 86_400 - 1, 'in 7d'],
])('formatPollEndsIn with %d seconds left returns %j', (left, text) => {
  expect(formatPollEndsIn(100 + left, 100)).toBe(text);
  expect([isPollEnded(100, 100), isPollEnded(99, 100), isPollEnded(undefined, 100)]).toEqual([false, true, false]);
});

const pubkey = 'ab'.repeat(32);
const event = (kind: number, tags: string[][], created_at = 1): TimelineMessage => ({
  id: String(created_at),
  pubkey,
  kind,
  tags,
  created_at,
  content: 'Bring cake',
});

test('parseCalendarEvent reads the tags that calendarEventTags returns', () => {
  const input: CalendarEventInput = {
    identifier: 'party',
    kind: 31923,
    title: 'Party',
    start: '1700000000',
    end: '1700003600',
    startTzid: 'Europe/Madrid',
    location: 'Garden',
    hashtags: [' fun ', ' '],
    references: ['https://a.example'],
    participants: [{ pubkey, role: 'host' }, { pubkey: pubkey.toUpperCase() }],
  };
  const entry = parseCalendarEvent(event(31923, calendarEventTags(input)));
  expect(entry).toMatchObject({ ...input, hashtags: ['fun'], participants: [{ pubkey, role: 'host' }] });
  expect(entry?.description).toBe('Bring cake');
});

const dayTags = (start: string, more: string[][] = []) => [['d', start], ['title', 'Day'], ['start', start], ...more];

test.each([
  ['of another kind', event(9, dayTags('2026-01-02'))],
  [
    'without a title',
    event(31922, [
      ['d', 'x'],
      ['start', '2026-01-02'],
    ]),
  ],
  ['with an invalid date', event(31922, dayTags('2026-1-2'))],
  ['with a date instead of a time', event(31923, dayTags('2026-01-02'))],
])('parseCalendarEvent rejects an event %s', (_, message) => expect(parseCalendarEvent(message)).toBeUndefined());

test('dedupeCalendarEvents returns the newest edition of each event, sorted by start', () => {
  const party = [
    ['d', '2026-01-02'],
    ['title', 'Old'],
    ['start', '2026-01-01'],
  ];
  const entries = dedupeCalendarEvents([
    event(31922, dayTags('2026-01-03')),
    event(31922, dayTags('2026-01-02'), 5),
    event(31922, party, 4),
  ]);
  expect(entries.map(({ title, start }) => [title, start])).toEqual([
    ['Day', '2026-01-02'],
    ['Day', '2026-01-03'],
  ]);
});

test.each([
  ['without an end', undefined, [2026, 0, 3]],
  ['that ends on the next date', '2026-01-03', [2026, 0, 3]],
  ['with an invalid end', 'someday', [2026, 0, 3]],
  ['of three days', '2026-01-05', [2026, 0, 5]],
] as const)('an all-day event %s lasts until midnight in the reader’s time zone', (_, end, [year, month, day]) => {
  const midnightSecs = new Date(year, month, day).getTime() / 1000;
  const isCurrent = (nowSecs: number) => isCalendarEventCurrent({ kind: 31922, start: '2026-01-02', end }, nowSecs);
  expect([isCurrent(midnightSecs - 1), isCurrent(midnightSecs)]).toEqual([true, false]);
  expect(calendarStartSeconds({ kind: 31922, start: '2026-01-02' })).toBe(Date.UTC(2026, 0, 2) / 1000);
});

test('tallyRsvps counts the latest response of each guest', () => {
  const entries = [
    { pubkey: 'me', status: 'declined', ms: 2 },
    { pubkey: 'me', status: 'accepted', ms: 1 },
    { pubkey: 'ann', status: 'tentative', ms: 1 },
  ] as const;
  expect(tallyRsvps(entries, 'me')).toEqual({ accepted: [], declined: ['me'], tentative: ['ann'], mine: 'declined' });
});
