import { expect, test } from 'vitest';
import type { FoldedDialog } from '../fold-dialogs.ts';
import { assignDialogBands, type BandOptions } from './assign-dialog-bands.ts';

const NOON = Date.parse('2026-03-04T12:00') / 1000;

/** The dialogs "a" to "i", in order of creation. Each has its own colour until there are too many. */
const dialogOf = (id: string): FoldedDialog =>
  ({
    id,
    title: id.toUpperCase(),
    messages: [{ at: NOON - 60 }],
    anchors: [],
    createdAt: id.charCodeAt(0),
    color: 5,
  }) as never;
const DIALOGS = new Map(Array.from('abcdefghi', (id) => [id, dialogOf(id)]));

/** Each word is a message and names its dialogs. Messages are a minute apart, unless a number of seconds follows. */
function assign(text: string, options?: BandOptions) {
  let at = NOON;
  const rows = text.split(' ').map((word, index) => {
    const [ids = '', secs = '60'] = word.split('+');
    at += Number(secs);
    return { key: ids, id: String(index), at };
  });
  const places = assignDialogBands(rows, (key) => Array.from(key).flatMap((id) => DIALOGS.get(id) ?? []), options);
  return rows.map(({ id }) => places.get(id));
}

test.each([
  ['consecutive messages of a dialog share a band', 'a a a', 'full:start none:middle none:end'],
  ['a band resumes after two other messages', 'a - - a a', 'full:single - - resume:start none:end'],
  ['a new band begins after three other messages', 'a - - - a', 'full:single - - - full:single'],
  ['a new band begins after a long pause', 'a - a+1800', 'full:single - full:single'],
  ['a new band begins on the next day', 'a a+46800', 'full:single full:single'],
  ['a message in two dialogs is in the band of the older one', 'ba b', 'full:single full:single'],
  ['a message in two dialogs stays in the current band', 'b ab', 'full:start none:end'],
])('assignDialogBands: %s', (_, text, expected) => {
  const found = assign(text).map((place) => (place?.band ? `${place.band.header}:${place.band.position}` : '-'));
  expect(found.join(' ')).toBe(expected);
});

test('a band’s title has all dialogs of its message, and is repeated below the unread divider', () => {
  const [first, second] = assign('ab a', { dividerId: '1', hasOlder: true });
  expect(first?.band).toMatchObject({ dialogId: 'a', title: 'A · B', startsAbove: true });
  expect(second?.band).toMatchObject({ header: 'resume', startsAbove: false });
});

test('a band’s title has at most eight dialogs, its own first', () => {
  const [first, second] = assign('i abcdefghi');
  expect([first, second].map((place) => place?.band?.title)).toEqual(['I', 'I · A · B · C · D · E · F · G']);
});

test('eight dialogs have different colours', () => {
  const colors = assign('a b c d e f g h i').map((place) => place?.band?.color);
  expect(colors).toEqual([5, 6, 7, 0, 1, 2, 3, 4, 5]);
});

test('up to three overlapping dialogs have lanes side by side, a single dialog has none', () => {
  const lanes = assign('abcd bcd - bcd i').map((place) => place?.lanes.map(({ mark }) => mark[0]).join(''));
  expect(lanes).toEqual(['ppp', 'ppp', 'bbb', 'ppp', '']);
});
