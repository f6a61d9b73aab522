import { expect, test } from 'vitest';
import type { DrawnEntry, TimelineEntry, TimelineRenderItem } from '../../entries/types.ts';
import { buildRenderItems, type TimelineMarks } from './build-render-items.ts';
import { filterEntries } from './filter-entries.ts';

const at = (time: string, day = 20) =>
  new Date(2026, 4, day, ...(time.split(':').map(Number) as [number, number])).getTime() / 1000;

/** "ann 10:05" or, for the next day, "ann 10:05+". The text also serves as the id. */
function chat(text: string): TimelineEntry {
  const [pubkey = '', time = ''] = text.split(' ');
  const createdAt = at(time.slice(0, 5), time.endsWith('+') ? 21 : 20);
  const message = { id: text, pubkey, created_at: createdAt, kind: 9, tags: [], content: text };
  return { type: 'chat', id: `chat:${text}`, createdAt, message };
}

const notice = (id: string, time: string): DrawnEntry => ({
  id,
  createdAt: at(time),
  author: 'ann',
  draw: () => null,
});

function describe(item: TimelineRenderItem): string {
  if (item.type === 'message') return item.continuation ? `… ${item.msg.id}` : item.msg.id;
  if (item.type === 'flood') return `${item.reason} ${item.msgs.length} from ${item.authors}`;
  return item.type === 'entry' ? item.entry.id : item.type;
}

interface Marks extends TimelineMarks {
  readonly quarantined?: readonly string[];
}

function rowsOf(entries: readonly TimelineEntry[], { quarantined = [], ...marks }: Marks = {}, start = 0): string[] {
  const list = { entries, quarantinedIds: new Set(quarantined) };
  return buildRenderItems(list, { start, end: entries.length }, marks).items.map(describe);
}

test.each([
  ['within 15 minutes joins the group', ['ann 10:00', 'ann 10:14'], ['ann 10:00', '… ann 10:14']],
  ['after 15 minutes begins a group', ['ann 10:00', 'ann 10:15'], ['ann 10:00', 'ann 10:15']],
  ['by another author begins a group', ['ann 10:00', 'bob 10:01'], ['ann 10:00', 'bob 10:01']],
  ['after midnight begins a group below a date', ['ann 23:59', 'ann 00:01+'], ['ann 23:59', 'date', 'ann 00:01+']],
])('a second message %s', (_, texts, rows) => expect(rowsOf(texts.map(chat))).toEqual(rows));

test('dividers are placed before their message and begin a new group', () => {
  const entries = ['ann 10:00', 'ann 10:01', 'ann 10:02', 'ann 00:01+'].map(chat);
  const marks = { newDividerId: 'ann 00:01+', rotationDividerIds: new Set(['ann 10:02', 'ann 00:01+']) };
  expect(rowsOf(entries, marks)).toEqual([
    'ann 10:00',
    '… ann 10:01',
    'rotation',
    'ann 10:02',
    'date',
    'rotation',
    'unread',
    'ann 00:01+',
  ]);
});

test('a gap is marked where messages are missing, also between quarantined ones', () => {
  const texts = ['ann 10:00', 'ann 10:01', 'ann 10:02', 'ann 10:04'];
  for (const quarantined of [[], texts]) {
    const rows = rowsOf(texts.map(chat), { gapEndSecs: at('10:02'), quarantined });
    expect(rows).toEqual(['ann 10:00', '… ann 10:01', 'gap', 'ann 10:02', '… ann 10:04']);
  }
});

test('a row is the same wherever the window begins, except for the row in headId', () => {
  expect(rowsOf(['ann 10:00', 'ann 10:01'].map(chat), { headId: 'chat:ann 10:01' }, 1)).toEqual(['ann 10:01']);
  expect(rowsOf(['ann 10:00', 'ann 10:01'].map(chat), {}, 1)).toEqual(['… ann 10:01']);
  expect(rowsOf(['ann 10:00', 'ann 10:01+'].map(chat), {}, 1)).toEqual(['date', 'ann 10:01+']);
});

const SPAM = ['eve 23:57', 'mal 23:58', 'eve 23:59'];
const MORE = ['eve 00:01+', 'mal 00:02+', 'eve 00:03+'];

test.each([
  ['two stay visible', SPAM.slice(1), {}, ['mal 23:58', 'eve 23:59']],
  ['three fold', SPAM, {}, ['flood 3 from 2']],
  ['a date separates two folds', [...SPAM, ...MORE], {}, ['flood 3 from 2', 'date', 'flood 3 from 2']],
  [
    'the first unread one stays visible',
    SPAM,
    { newDividerId: 'mal 23:58' },
    ['eve 23:57', 'unread', 'mal 23:58', 'eve 23:59'],
  ],
  [
    'the first unread one folds if a rule holds it back',
    SPAM,
    { newDividerId: 'mal 23:58', ruledIds: new Set(SPAM) },
    ['ruled 1 from 1', 'unread', 'ruled 2 from 2'],
  ],
  ['one sent while the chat was paused folds', SPAM.slice(2), { pausedIds: new Set(SPAM) }, ['paused 1 from 1']],
  [
    'those held back by a rule have their own fold',
    SPAM,
    { ruledIds: new Set(SPAM.slice(0, 1)) },
    ['ruled 1 from 1', ...SPAM.slice(1)],
  ],
  [
    'those in doubtfulIds fold as doubtful',
    SPAM,
    { ruledIds: new Set(SPAM), doubtfulIds: new Set(SPAM) },
    ['doubtful 3 from 2'],
  ],
])('quarantined messages: %s', (_, texts, marks, rows) =>
  expect(rowsOf(texts.map(chat), { quarantined: texts, ...marks })).toEqual(rows),
);

test('the key of a fold stays the same wherever the window begins', () => {
  const ids = new Set([...SPAM, ...MORE]);
  const list = { entries: [...ids].map(chat), quarantinedIds: ids };
  const keysFrom = (start: number) => [
    ...buildRenderItems(list, { start, end: 6 }, { pausedIds: ids }).floodKeys.values(),
  ];
  expect(keysFrom(4)).toEqual(keysFrom(0).slice(4));
});

test('an entry that is not a message ends a group, and can be the first unread one', () => {
  const entries = [chat('ann 10:00'), notice('a', '10:01'), chat('ann 10:02')];
  expect(rowsOf(entries, { newDividerId: 'a' })).toEqual(['ann 10:00', 'unread', 'a', 'ann 10:02']);
});

test('filterEntries removes muted and hidden entries, or returns the same array', () => {
  const entries = [...['ann 10:00', 'bob 10:01', 'cat 10:02'].map(chat), notice('a', '10:05')];
  const nothing = { mutedPubkeys: new Set(['eve']), hiddenIds: new Set(['other']) };
  expect(filterEntries(entries, nothing)).toBe(entries);
  const shown = filterEntries(entries, {
    mutedPubkeys: new Set(['ann']),
    hiddenIds: new Set(['bob 10:01']),
    isMutedText: ({ content }) => content.includes('10:07'),
  });
  expect(shown.map(({ id }) => id)).toEqual(['chat:cat 10:02']);
});
