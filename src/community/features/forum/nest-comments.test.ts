import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { nestComments } from './nest-comments.ts';

const comment = (id: string, answers?: string): TimelineMessage => ({
  id,
  pubkey: id,
  created_at: 1,
  kind: 1111,
  content: '',
  tags: [['E', 'post'], ...(answers ? [['e', answers]] : [])],
});

test.each([
  ['replies follow their parent', ['a>post', 'b>post', 'c>a', 'd>a', 'e>c'], 'a0 c1 e2 d1 b0'],
  ['a comment without a valid parent is at the top level', ['a>gone', 'b>b', 'c'], 'a0 b0 c0'],
  ['a cycle begins with its oldest comment', ['a>b', 'b>a', 'c>post'], 'c0 a0 b1'],
])('nestComments: %s', (_, comments, expected) => {
  const list = comments.map((each) => comment(...(each.split('>') as [string, string?])));
  const nested = nestComments('post', list);
  expect(nested.map((each) => each.comment.id + each.depth).join(' ')).toBe(expected);
});

test('nestComments handles a chain of 20,000 replies', () => {
  const chain = Array.from({ length: 20_000 }, (_, at) => comment(`${at}`, at ? `${at - 1}` : 'post'));
  expect(nestComments('post', chain).at(-1)?.depth).toBe(19_999);
});
