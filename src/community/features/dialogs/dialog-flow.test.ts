import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { dialogFlow } from './dialog-flow.ts';
import type { DialogMessageRef } from './dialog-entries.ts';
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
const ref = (id: string, added?: number) => ({ id, source: CHANNEL, added }) as DialogMessageRef;
const dialog = (change: object): FoldedDialog =>
  ({
    id: 'd',
    title: '',
    tags: ['roof'],
    topicIds: [],
    messages: [],
    anchors: [],
    author: 'ann',
    createdAt: 0,
    ...change,
  }) as never;

test('dialogFlow sorts messages by the time they were written or added', () => {
  const known = [
    message('old', 1),
    message('answer-to-old', 2, 'old'),
    message('question', 3),
    message('anchor', 10),
    message('reply', 20, 'anchor'),
    message('last', 40, 'reply', 'anchor'),
    message('elsewhere', 5),
  ];
  const { messages } = dialogFlow(
    dialog({ messages: [ref('question'), ref('old', 30)], anchors: [ref('anchor')] }),
    known,
    ref('anchor'),
  );
  expect(messages.map(({ id }) => id)).toEqual(['question', 'anchor', 'reply', 'old', 'answer-to-old', 'last']);
});

test('messages of the same second are sorted by milliseconds, and replies follow their parents', () => {
  const sent = (ms: number, { tags, ...rest }: TimelineMessage) => ({ ...rest, tags: [...tags, ['ms', `${ms}`]] });
  const known = [
    sent(100, message('z-question', 5)),
    sent(200, message('a-answer', 5, 'z-question')),
    sent(50, message('b-behind', 4, 'a-answer', 'z-question')),
    sent(300, message('c-last', 5, 'z-question')),
  ];
  const anchor = ref('z-question');
  const { messages } = dialogFlow(dialog({ anchors: [anchor] }), known.toReversed(), anchor);
  expect(messages.map(({ id }) => id)).toEqual(['z-question', 'a-answer', 'b-behind', 'c-last']);
});

test('replies outside the dialog’s thread are grouped below the messages that they answer', () => {
  const known = [
    message('tea?', 1),
    message('cake?', 2),
    message('green', 3, 'tea?'),
    message('apple', 4, 'cake?'),
    message('mint', 30, 'tea?'),
    message('hot', 31, 'green', 'tea?'),
    message('let us begin', 10),
    message('yes', 11, 'let us begin'),
    message('added', 5),
    message('below added', 6, 'added'),
  ];
  const anchor = ref('let us begin');
  const messages = [ref('tea?'), ref('cake?'), ref('mint'), ref('added', 20)];
  const flow = dialogFlow(dialog({ messages, anchors: [anchor] }), known, anchor);
  expect(flow.messages.map(({ id }) => id)).toEqual([
    'tea?',
    'cake?',
    'apple',
    'let us begin',
    'yes',
    'added',
    'below added',
    'mint',
    'green',
    'hot',
  ]);
  expect(flow.branches.get('hot')).toEqual({ source: CHANNEL, rootId: 'tea?', replies: [known[2], known[5]] });
  expect(flow.branches.has('mint')).toBe(false);
});

test('a dialog keeps the replies in its threads if their parent is missing', () => {
  const answers = [message('a', 2, 'gone', 'gone root'), message('b', 3, 'gone root')];
  const anchor = ref('gone root');
  const known = [...answers, message('c', 4, 'gone', 'other root')];
  expect(dialogFlow(dialog({ anchors: [anchor] }), known, anchor).messages).toEqual(answers);
});

test('messageTagger returns the hashtags of a message’s text, author and dialogs', () => {
  const anchors = [ref('anchor')];
  const tagsOf = messageTagger(
    {
      dialogs: [dialog({ messages: [ref('question')], anchors })],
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

test('messageTagger returns at most 40 hashtags, the message’s own first', () => {
  const messages = [ref('a')];
  const dialogs = Array.from({ length: 30 }, (_, index) =>
    dialog({ id: `${index}`, messages, tags: [`one${index}`, `two${index}`] }),
  );
  const tags = messageTagger({ dialogs, messageTags: new Map() }, [])({ ...message('a', 1), content: '#Own' });
  expect([tags.length, ...tags.slice(0, 3), tags.at(-1)]).toEqual([40, 'own', 'one0', 'two0', 'one19']);
});
