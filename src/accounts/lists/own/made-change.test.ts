import { expect, test } from 'vitest';
import type { Rumor } from '#src/core/contracts/events.ts';
import {
  addMissing,
  changeBetween,
  joinChanges,
  type ListTags,
  makeChange,
  planCatchUp,
  withMark,
} from './made-change.ts';

const list = (...publicTags: string[][]): ListTags => ({ publicTags, privateTags: [] });
const relays = (...names: string[]) => list(...names.map((name) => ['relay', name]));
const hidden = (...privateTags: string[][]): ListTags => ({ publicTags: [], privateTags });

test.each<[string, ListTags, ListTags, ListTags, ListTags]>([
  ['an added item', relays('a'), relays('a', 'b'), relays('a', 'c'), relays('a', 'c', 'b')],
  ['a removed item', relays('a', 'b'), relays('a'), relays('b', 'c'), relays('c')],
  ['the removal of an item that is private now', list(['p', 'ana']), list(), hidden(['p', 'ana']), hidden()],
  ['a new order', relays('a', 'b'), relays('b', 'a'), relays('a', 'b', 'c'), relays('b', 'a', 'c')],
  ['a new item at the start', relays('a'), relays('b', 'a'), relays('a', 'c'), relays('b', 'a', 'c')],
  [
    'a replaced address',
    list(['payto', 'lightning', 'old']),
    list(['payto', 'lightning', 'new']),
    list(['payto', 'bitcoin', 'x'], ['payto', 'lightning', 'older']),
    list(['payto', 'bitcoin', 'x'], ['payto', 'lightning', 'new']),
  ],
  [
    'an added group whose id exists on another relay',
    list(['group', 'g', 'here']),
    list(['group', 'g', 'here'], ['group', 'g', 'there']),
    list(['group', 'g', 'here']),
    list(['group', 'g', 'here'], ['group', 'g', 'there']),
  ],
])('makeChange applies %s to another edition', (_, before, after, other, expected) => {
  expect(makeChange(other, changeBetween(before, after)!)).toEqual(expected);
});

test('joinChanges prefers the later of two changes to the same item', () => {
  const first = changeBetween(relays('a'), relays('a', 'b', 'c'))!;
  const second = changeBetween(relays('a', 'b', 'c'), relays('c'))!;
  expect(makeChange(relays('a', 'b', 'd'), joinChanges(first, second))).toEqual(relays('d', 'c'));
});

test('addMissing adds the items of an older edition, except those removed since', () => {
  const removal = changeBetween(relays('b'), relays())!;
  expect(addMissing(relays('a'), relays('a', 'b', 'c'), removal)).toEqual(relays('a', 'c'));
});

const edition = (created_at: number, ...marks: string[]): Rumor => ({
  id: `e${created_at}`,
  pubkey: 'ana',
  kind: 10_000,
  created_at,
  content: '',
  tags: marks.length > 0 ? [['changes', ...marks]] : [],
});
const made = { base: { id: 'e10', created_at: 10 }, mark: 'ours', madeSecs: 10 };

test.each([
  [
    'to reapply the change if the newest edition lacks it',
    [edition(20, 'theirs'), edition(12, 'ours')],
    { type: 'make-again' },
  ],
  // Its writer has seen the change and may have undone it.
  [
    'nothing if the newest edition is based on ours',
    [edition(20, 'ours', 'theirs'), edition(12, 'ours'), edition(5)],
    undefined,
  ],
  ['nothing if the newest edition is the base of ours', [edition(10)], undefined],
  [
    'to add missing items if the newest edition was made without an older one',
    [edition(20, 'ours'), edition(15)],
    { type: 'add-missing', older: edition(15) },
  ],
])('planCatchUp plans %s', (_, editions, plan) => expect(planCatchUp(made, editions)).toEqual(plan));

test('withMark keeps the marks of other devices and replaces its own', () => {
  const newest = edition(20, 'theirs', 'former');
  expect(withMark([['p', 'ben']], newest, 'next', 'former')).toEqual([
    ['p', 'ben'],
    ['changes', 'theirs', 'next'],
  ]);
});
