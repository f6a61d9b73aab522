import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { DialogAnchor } from './fold-dialogs.ts';
import { firstMessageOf, threadToGoOnIn } from './message-to-answer.ts';

const anchor = (id: string, author: string) => ({ id, author, source: 'chat' }) as unknown as DialogAnchor;
const root = (id: string, pubkey: string): TimelineMessage => ({
  id,
  pubkey,
  created_at: 1,
  kind: 9,
  content: '',
  tags: [],
});
const answer = (rootId: string, pubkey: string): TimelineMessage => ({
  ...root(`${pubkey} in ${rootId}`, pubkey),
  kind: 1111,
  tags: [['E', rootId]],
});
const ANCHORS = [anchor('early', 'mallory'), anchor('busy', 'ann')];

test.each<[string, readonly TimelineMessage[], string, string]>([
  [
    'with replies by the most members',
    [root('early', 'mallory'), answer('busy', 'ben'), root('busy', 'ann')],
    'busy',
    'ann',
  ],
  [
    'with replies by the most members, even if its root is missing',
    [answer('early', 'x'), answer('busy', 'ben'), answer('busy', 'cai')],
    'busy',
    'ann',
  ],
  [
    'of the first anchor if another has more replies, but not by more members',
    [answer('busy', 'ben'), answer('busy', 'ben'), answer('early', 'x')],
    'early',
    'mallory',
  ],
])('threadToGoOnIn picks the thread %s', (_, messages, id, pubkey) =>
  expect(firstMessageOf(threadToGoOnIn(ANCHORS, messages)!, messages)).toMatchObject({ id, pubkey }),
);

test('firstMessageOf reads the author of a deleted root from its replies', () => {
  const ann = 'a'.repeat(64);
  const answered = {
    ...answer('gone', 'ben'),
    tags: [
      ['E', 'gone'],
      ['P', ann],
    ],
  };
  expect(firstMessageOf(anchor('gone', 'staff'), [answered]).pubkey).toBe(ann);
});
