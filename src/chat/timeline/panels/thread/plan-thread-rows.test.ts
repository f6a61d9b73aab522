import { expect, test } from 'vitest';
import { planThreadRows, type ThreadInsert } from './plan-thread-rows.ts';

const NOON = new Date(2026, 4, 20, 12).getTime() / 1000;
const message = (id: string, author: string, minute: number, ...answered: string[]) => ({
  id,
  pubkey: author,
  created_at: NOON + minute * 60,
  kind: 1111,
  tags: answered.map((parent) => ['e', parent]),
  content: id,
});
const insert = (key: string, minute: number): ThreadInsert => ({ key, at: NOON + minute * 60, node: null });

const root = message('root', 'ada', 0);
const replies = [
  message('one', 'mira', 1, 'root'),
  message('two', 'mira', 2, 'root'),
  message('three', 'mira', 3, 'two'),
  message('four', 'mira', 4, 'gone'),
];

/**
 * Each row as its id, with "+" in front of a continuation, followed by the message it replies to and the one it may
 * quote.
 */
const shown = (nestedReplies: boolean, inserts?: ThreadInsert[]) =>
  planThreadRows({ root, replies, inserts, nestedReplies }).map((row) => {
    if ('insert' in row) return row.insert.key;
    const { reply, continuation, replyParent, quoteParent } = row;
    const parents = quoteParent ? ` ${replyParent?.id ?? '-'}/${quoteParent.id}` : '';
    return `${continuation ? '+' : ''}${reply.id}${parents}`;
  });

test('a reply to another reply has it as its parent and begins a group', () =>
  expect(shown(true)).toEqual(['one -/root', '+two -/root', 'three two/two', '+four']));

test('without nestedReplies, no reply has a parent', () =>
  expect(shown(false)).toEqual(['one', '+two', '+three', '+four']));

test('inserts are placed by time, after a reply of the same second, and end a group', () =>
  expect(shown(false, [insert('last', 9), insert('first', 0), insert('same', 2)])).toEqual([
    'first',
    'one',
    '+two',
    'same',
    'three',
    '+four',
    'last',
  ]));
