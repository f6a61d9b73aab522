import { expect, test } from 'vitest';
import { EVERYONE_MENTION_PATTERN, settleEveryoneMentions } from './everyone-mentions.ts';
import { applyTextMentions, buildTextMentionIndex, splitTextMentions, taggedPeople } from './text-mentions.ts';
import type { MessageToken } from './types.ts';

const ANA = 'a'.repeat(64);
const BOB = 'b'.repeat(64);
const index = buildTextMentionIndex([
  [ANA, { display_name: 'Ana', name: ' ana maria ', nip05: '_@ana.example' }],
  [BOB, { name: 'Ana', nip05: 'bob@b.example' }],
  ['c'.repeat(64), undefined],
]);

test.each([
  ['hi @Ana, @ANA MARIA! @bob', ['hi ', [ANA], ', ', [ANA], '! ', [BOB]]],
  ['@ana.example @anabel a@ana @@ana /@ana', [[ANA], ' @anabel a@ana @@ana /@ana']],
  ['@ana.', [[ANA], '.']],
])('splitTextMentions(%j)', (text, pieces) => {
  const tokens = splitTextMentions(text, index);
  expect(
    tokens.map((token) => (token.type === 'text-mention' ? [token.pubkey] : 'value' in token && token.value)),
  ).toEqual(pieces);
});

test('taggedPeople returns the tagged users, and only if the text contains "@"', () => {
  const tags = [
    ['p', BOB],
    ['mention', ANA.toUpperCase()],
    ['p', ANA],
    ['p', 'x'],
    ['e', 'c'.repeat(64)],
  ];
  expect(taggedPeople({ content: '@', tags })).toEqual([BOB, ANA]);
  expect(taggedPeople({ content: 'a', tags })).toEqual([]);
});

const text = (value: string): MessageToken => ({ type: 'text', value });

test('applyTextMentions finds mentions in quotes, but not in headings', () => {
  const mention: MessageToken = { type: 'text-mention', pubkey: BOB, raw: '@bob' };
  const heading: MessageToken = { type: 'heading', level: 1, tokens: [text('@bob')] };
  expect(applyTextMentions([heading, { type: 'quote', tokens: [text('@bob')] }], index)).toEqual([
    heading,
    { type: 'quote', tokens: [mention] },
  ]);
});

test('settleEveryoneMentions finds @everyone in text, quotes, lists and tables', () => {
  const everyone: MessageToken = { type: 'everyone-mention', raw: '@everyone' };
  const inner = (...tokens: MessageToken[]): MessageToken[] => [
    { type: 'quote', tokens },
    {
      type: 'list',
      ordered: false,
      start: 1,
      items: [[], tokens],
      children: [undefined, { type: 'list', ordered: true, start: 1, items: [tokens] }],
    },
    { type: 'table', align: [undefined], header: [tokens], rows: [[tokens]] },
  ];
  const content = '@everyone @everyone! @Everyone a@everyone @everyones';
  const settled = [everyone, text(' '), everyone, text('! @Everyone a@everyone @everyones')];
  expect(settleEveryoneMentions([text(content), ...inner(text(content))])).toEqual([...settled, ...inner(...settled)]);
  expect(['(@everyone)', 'é@everyone', '@@everyone'].map((value) => EVERYONE_MENTION_PATTERN.test(value))).toEqual([
    true,
    false,
    false,
  ]);
});
