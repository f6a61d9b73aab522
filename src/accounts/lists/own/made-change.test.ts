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
  ['an item that was added', relays('a'), relays('a', 'b'), relays('a', 'c'), relays('a', 'c', 'b')],
  ['one that was removed', relays('a', 'b'), relays('a'), relays('b', 'c'), relays('c')],
  ['one that was removed and is hidden now', list(['p', 'ana']), list(), hidden(['p', 'ana']), hidden()],
  ['a new order', relays('a', 'b'), relays('b', 'a'), relays('a', 'b', 'c'), relays('b', 'a', 'c')],
  ['a new item in the first place', relays('a'), relays('b', 'a'), relays('a', 'c'), relays('b', 'a', 'c')],
  [
    'an address in the place of an old one',
    list(['payto', 'lightning', 'old']),
    list(['payto', 'lightning', 'new']),
    list(['payto', 'bitcoin', 'x'], ['payto', 'lightning', 'older']),
    list(['payto', 'bitcoin', 'x'], ['payto', 'lightning', 'new']),
  ],
  [
    'one of two groups with the same name',
    list(['group', 'g', 'here']),
    list(['group', 'g', 'here'], ['group', 'g', 'there']),
    list(['group', 'g', 'here']),
    list(['group', 'g', 'here'], ['group', 'g', 'there']),
  ],
])('another edition gets %s', (_, before, after, other, expected) => {
  expect(makeChange(other, changeBetween(before, after)!)).toEqual(expected);
});

test('of two changes to one thing the later one counts', () => {
  const first = changeBetween(relays('a'), relays('a', 'b', 'c'))!;
  const second = changeBetween(relays('a', 'b', 'c'), relays('c'))!;
  expect(makeChange(relays('a', 'b', 'd'), joinChanges(first, second))).toEqual(relays('d', 'c'));
});

test('what only an older edition has comes in, but for what was removed since', () => {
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
  ['made without the change', [edition(20, 'theirs'), edition(12, 'ours')], { type: 'make-again' }],
  // Its writer has seen the change and may have undone it.
  ['made from ours', [edition(20, 'ours', 'theirs'), edition(12, 'ours'), edition(5)], undefined],
  ['that ours was made from', [edition(10)], undefined],
  ['made without an older one', [edition(20, 'ours'), edition(15)], { type: 'add-missing', older: edition(15) }],
])('a newest edition %s', (_, editions, plan) => expect(planCatchUp(made, editions)).toEqual(plan));

test('the marks of other devices stay, and there is one for each', () => {
  const newest = edition(20, 'theirs', 'former');
  expect(withMark([['p', 'ben']], newest, 'next', 'former')).toEqual([
    ['p', 'ben'],
    ['changes', 'theirs', 'next'],
  ]);
});
