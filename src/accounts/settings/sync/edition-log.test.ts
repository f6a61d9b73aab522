import { describe, expect, test } from 'vitest';
import { shortId } from '../documents/ancestry.ts';
import { addOwnEdition, noteChanges, takeInEdition } from './edition-log.ts';
import type { SettingsValues } from './merge-settings.ts';
import { type Edition, type EditionLog, startEditionLog } from './stored-editions.ts';

const edition = (name: string, createdAt: number, values: SettingsValues): Edition => ({
  id: name.repeat(64),
  createdAt,
  values,
});
const ids = (...editions: readonly Edition[]) => editions.map(({ id }) => shortId(id));

const FIRST: SettingsValues = { theme: 'dark', mutedWords: ['a', 'b'], notifLevels: { 't2:a': 'nothing' } };
const first = edition('1', 100, FIRST);
const known = addOwnEdition(startEditionLog(FIRST), first);

/** The settings after an edition; undefined when it changes nothing. */
const after = (log: EditionLog, incoming: Edition, ancestry: readonly string[] | undefined, current: SettingsValues) =>
  takeInEdition(log, incoming, ancestry, current)?.values;

describe('another device’s edition based on the last known one', () => {
  const next = edition('2', 200, { ...FIRST, theme: 'light', mutedWords: ['b', 'c'], notifLevels: {} });

  test.each<[string, SettingsValues, SettingsValues]>([
    ['replaces settings without local changes', FIRST, next.values],
    ['keeps a local change to another setting', { ...FIRST, showDiscover: false }, { showDiscover: false }],
    ['keeps a local change to the same setting', { ...FIRST, theme: 'system' }, { theme: 'system' }],
    [
      'is merged with muted words added and removed locally',
      { ...FIRST, mutedWords: ['a', 'd'] },
      { mutedWords: ['c', 'd'] },
    ],
    [
      'keeps the notification level of another room',
      { ...FIRST, notifLevels: { 't2:a': 'nothing', 't2:b': 'all' } },
      { notifLevels: { 't2:b': 'all' } },
    ],
  ])('%s', (_, current, expected) => {
    expect(after(known, next, ids(first), current)).toEqual({ ...next.values, ...expected });
  });
});

const HOUR_SECS = 3_600;

test.each<[string, number, SettingsValues]>([
  ['before', -HOUR_SECS, { theme: 'light', notifLevels: { 't2:a': 'all' } }],
  ['after', HOUR_SECS, { theme: 'system', notifLevels: { 't2:a': 'mentions' } }],
  // Publishing takes a moment, so the edition may be older than the change.
  ['just before', -10, { theme: 'system', notifLevels: { 't2:a': 'mentions' } }],
])('the later change to a setting wins: an offline change made %s that of another device', (_, secs, expected) => {
  const current: SettingsValues = {
    ...FIRST,
    theme: 'system',
    notifLevels: { 't2:a': 'mentions' },
    showDiscover: false,
  };
  const next = edition('2', 90_000, { ...FIRST, theme: 'light', notifLevels: { 't2:a': 'all' } });
  const noted = noteChanges(known, current, next.createdAt + secs);
  // Only a further change counts as a new one.
  const log = noteChanges(noted, { ...current, showDiscover: false }, next.createdAt + HOUR_SECS);
  expect(after(log, next, ids(first), current)).toEqual({ ...FIRST, ...expected, showDiscover: false });
});

const item = (key: string) => ({ type: 'item', key }) as const;
const folder = (...keys: string[]) => ({ type: 'folder', id: 'f', name: 'F', keys }) as const;

test.each<[string, NonNullable<SettingsValues['railLayout']>, NonNullable<SettingsValues['railLayout']>]>([
  [
    'merges another device’s rail with a locally pinned conversation',
    [item('ana'), item('a'), item('b')],
    [item('ana'), item('ben'), item('b')],
  ],
  ['prefers another device’s rail to a locally created folder', [folder('a', 'b')], [item('ben'), item('b')]],
  ['prefers another device’s rail to a local change of the order', [item('b'), item('a')], [item('ben'), item('b')]],
])('takeInEdition %s', (_, rail, expected) => {
  const base = edition('1', 100, { railLayout: [item('a'), item('b')] });
  const next = edition('2', 200, { railLayout: [item('ben'), item('b')] });
  const log = addOwnEdition(startEditionLog(base.values), base);
  expect(after(log, next, ids(base), { railLayout: rail })).toEqual({ railLayout: expected });
});

describe('after an own edition', () => {
  const ours = edition('3', 200, { ...FIRST, theme: 'light', showDiscover: false });
  const log = addOwnEdition(known, ours);

  test.each<[string, number, SettingsValues]>([
    ['later', 201, { theme: 'system' }],
    // It arrives when a silent relay is back.
    ['earlier', 199, { theme: 'light' }],
  ])('a concurrent edition dated %s is merged, and the later edition wins for the same setting', (_, secs, theme) => {
    const theirs = edition('4', secs, { ...FIRST, theme: 'system', absoluteTimestamps: true });
    const taken = takeInEdition(log, theirs, ids(first), ours.values);
    expect(taken?.values).toEqual({ ...FIRST, ...theme, showDiscover: false, absoluteTimestamps: true });
    // Relays send it repeatedly.
    expect(after(taken!.log, theirs, ids(first), taken!.values)).toBeUndefined();
  });

  test('a later edition that is based on ours can revert our change', () => {
    const revoking = edition('5', 300, FIRST);
    expect(after(log, revoking, ids(ours, first), ours.values)).toMatchObject({ theme: 'dark' });
  });
});

test.each([101, 99])('the first editions of two devices are merged: dated 100 and %s', (secs) => {
  const ours = edition('6', 100, { ...FIRST, notifLevels: { 't2:a': 'nothing', 't2:b': 'nothing' } });
  const theirs = edition('7', secs, { ...FIRST, notifLevels: { 't2:a': 'nothing', 't2:c': 'all' } });
  const merged = { ...FIRST, notifLevels: { 't2:a': 'nothing', 't2:b': 'nothing', 't2:c': 'all' } };
  const log = addOwnEdition(startEditionLog(FIRST), ours);
  expect(after(log, theirs, [], ours.values)).toEqual(merged);
  // On a third device, which would otherwise undo one of them with its next change.
  const taken = takeInEdition(startEditionLog(FIRST), ours, [], FIRST)!;
  expect(after(taken.log, theirs, [], taken.values)).toEqual(merged);
});

test('an edition of an older build reverts the change of our first edition', () => {
  const log = addOwnEdition(startEditionLog(FIRST), edition('8', 100, { ...FIRST, theme: 'light' }));
  expect(after(log, edition('9', 200, FIRST), undefined, { ...FIRST, theme: 'light' })).toEqual(FIRST);
});

test('old editions that a relay still stores change nothing', () => {
  const old = edition('a', 101, { ...FIRST, theme: 'system' });
  const older = edition('b', 50, { ...FIRST, theme: 'system' });
  const newest = edition('c', 900, FIRST);
  const inBetween = takeInEdition(known, newest, ids(old, first), FIRST)!.log;
  expect(after(inBetween, old, ids(first), FIRST)).toBeUndefined();
  expect(after(inBetween, older, [], FIRST)).toBeUndefined();
  // There are too many editions in between for the newest one to name all of them.
  const afterGap = takeInEdition(known, newest, ids(edition('d', 800, {})), FIRST)!.log;
  expect(after(afterGap, old, ids(first), FIRST)).toBeUndefined();
});
