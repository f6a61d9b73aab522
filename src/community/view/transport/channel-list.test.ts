import { expect, test } from 'vitest';
import { rotationDividers, splitThreads } from './channel-list.ts';

const message = (id: string, pubkey: string, root?: string) => ({
  id,
  pubkey,
  created_at: 1,
  content: '',
  kind: root ? 1111 : 9,
  tags: root ? [['E', root]] : [],
});

test('splitThreads moves replies out of the channel, and drops replies by muted users', () => {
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

test('rotationDividers ignores folded messages, whatever key they were written under', () => {
  const epochs = { first: 0n, junk: 1n, second: 0n, 'more junk': 0n, third: 2n } as const;
  const messages = Object.keys(epochs).map((id) => ({
    id,
    pubkey: 'ann',
    created_at: 1,
    kind: 9,
    tags: [],
    content: id,
  }));
  const opened = new Map(Object.entries(epochs).map(([id, epoch]) => [id, { epoch }]));
  const held = { paused: new Set<string>(), ruled: new Set(['junk', 'more junk']) };
  expect(rotationDividers(messages, opened, held)).toEqual(new Set(['third']));
});
