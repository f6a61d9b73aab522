import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { dialogFlow } from './dialog-flow.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { messageTagger } from './message-tags.ts';

const CHANNEL = 'c'.repeat(64);
const message = (id: string, created_at: number, parentId?: string, rootId = parentId): TimelineMessage => ({
  id,
  pubkey: 'ann',
  created_at,
  kind: parentId ? 1111 : 9,
  content: '',
  tags: [
    ['channel', CHANNEL],
    ...(parentId
      ? [
          ['E', rootId!],
          ['e', parentId],
        ]
      : []),
  ],
});
const ref = (id: string, added?: number) => ({ id, source: CHANNEL, added });
const dialog = (change: object): FoldedDialog =>
  ({ id: 'd', title: '', tags: ['roof'], topicIds: [], author: 'ann', createdAt: 0, ...change }) as never;

test('a dialog reads as one conversation, whenever its messages were added', () => {
  const known = [
    message('old', 1),
    message('answer-to-old', 2, 'old'),
    message('question', 3),
    message('anchor', 10),
    message('reply', 20, 'anchor'),
    message('last', 40, 'reply', 'anchor'),
    message('elsewhere', 5),
  ];
  const flow = dialogFlow(dialog({ messages: [ref('question'), ref('old', 30)], anchor: ref('anchor') }), known);
  expect(flow.map(({ id }) => id)).toEqual(['question', 'anchor', 'reply', 'old', 'answer-to-old', 'last']);
});

test('a message has the hashtags of its text, its author and the dialogs that hold what it answers', () => {
  const anchor = ref('anchor');
  const tagsOf = messageTagger(
    {
      dialogs: [dialog({ messages: [ref('question')], anchor })],
      messageTags: new Map([
        [`${CHANNEL}:b:ann`, ['wire']],
        [`${CHANNEL}:b:ben`, ['spam']],
      ]),
    },
    [message('a', 2, 'question')],
  );
  const text = { ...message('b', 3, 'a', 'question'), content: '#Drill `#code`' };
  expect(tagsOf(text)).toEqual(['drill', 'wire', 'roof']);
  expect(tagsOf(message('c', 3, 'not loaded', 'anchor'))).toEqual(['roof']);
  expect(tagsOf(message('d', 3))).toEqual([]);
});
