import { expect, test } from 'vitest';
import { splitThreads } from './channel-list.ts';

const message = (id: string, pubkey: string, root?: string) => ({
  id,
  pubkey,
  created_at: 1,
  content: '',
  kind: root ? 1111 : 9,
  tags: root ? [['E', root]] : [],
});

test('answers in a thread leave the channel, and those of muted people are none', () => {
  const [question, answer, jeer] = [message('q', 'ann'), message('a', 'ben', 'q'), message('j', 'eve', 'q')] as const;
  const alone = message('k', 'ann', 'gone');
  expect(splitThreads([question, answer, jeer, alone], new Set(['eve']))).toEqual({
    topLevel: [question],
    replies: new Map([
      ['q', [answer]],
      ['gone', [alone]],
    ]),
  });
});
