import { expect, test } from 'vitest';
import { parseMarkdownBlocks } from './parse-markdown-blocks.ts';
import type { MarkdownBlock } from './types.ts';

const text = (value: string): MarkdownBlock => ({ type: 'text', text: value });
const list = (items: string[], more = {}): MarkdownBlock => ({
  type: 'list',
  ordered: false,
  start: 1,
  items,
  ...more,
});
const quote = (...blocks: MarkdownBlock[]): MarkdownBlock => ({ type: 'quote', blocks });
const rule: MarkdownBlock = { type: 'rule' };

test.each<[string, string, MarkdownBlock[]]>([
  ['nothing', '', []],
  ['plain text unchanged', '\n\na\n\nb\n', [text('\n\na\n\nb\n')]],
  ['only line feeds', '\n\n\n\n', [text('\n\n\n\n')]],
  ['a code block within a line', 'a ```b``` c', [text('a '), { type: 'code', code: 'b' }, text(' c')]],
  ['a code block with a language', '```c++\nx\n\n```', [{ type: 'code', code: 'x\n', lang: 'c++' }]],
  ['tildes', '~~~js\nx\n~~~y\n~~~', [{ type: 'code', code: 'x\n~~~y', lang: 'js' }]],
  ['an empty code block as text', '```js\n```', [text('```js\n```')]],
  ['an unclosed code fence as text', '```js\n# a', [text('```js'), { type: 'heading', level: 1, text: 'a' }]],
  [
    'headings',
    '# a #\n### b#\n#c',
    [{ type: 'heading', level: 1, text: 'a' }, { type: 'heading', level: 3, text: 'b#' }, text('#c')],
  ],
  ['a fourth-level heading as text', '#### a', [text('#### a')]],
  [
    'underlined headings',
    'a\n b \n===\nc\n\nd\n---',
    [{ type: 'heading', level: 1, text: 'a\nb' }, text('c'), { type: 'heading', level: 2, text: 'd' }],
  ],
  ['a rule after a blank line', 'a\n\n---', [text('a'), rule]],
  ['rules', '* * *\n___\n--', [rule, rule, text('--')]],
  ['subtext', '-# small', [{ type: 'subtext', text: 'small' }]],
  ['Windows line endings as text', '# a\r\n- b\r\n---\r', [text('# a\r\n- b\r\n---\r')]],
  ['two lists separated by a blank line', '- a\n\n- b', [list(['a']), list(['b'])]],
  [
    'an ordered list followed by an unordered one',
    '3. a\n7. b\n* c',
    [list(['a', 'b'], { ordered: true, start: 3 }), list(['c'])],
  ],
  [
    'nested lists',
    '- a\n  1) b\n     - c\n  - d\n- e',
    [list(['a', 'e'], { children: [list(['b', 'd'], { ordered: true, children: [list(['c'])] })] })],
  ],
  ['an item indented by four spaces as text', '    - a', [text('    - a')]],
  ['a tab as four columns', '- a\n\t- b', [list(['a'], { children: [list(['b'])] })]],
  ['a quote', '> a\n>\n> > b\n>c', [quote(text('a\n'), quote(text('b'))), text('>c')]],
  [
    'a quote of all following lines',
    'a\n>>> b\n>c\n# d',
    [text('a\n'), quote(text('b\n>c'), { type: 'heading', level: 1, text: 'd' })],
  ],
  ['an empty quote', '>>>', [quote()]],
  ['a quote marker inside a code block as code', '```\n>>> a\n```', [{ type: 'code', code: '>>> a' }]],
  ['a formula block', ' $$\nx\n$$ \nb', [{ type: 'math', latex: '\nx\n', raw: '$$\nx\n$$ ' }, text('b')]],
  ['a formula in a sentence as text', '$$x$$ is', [text('$$x$$ is')]],
  [
    'a table',
    'a|b\n-|:-:\n|2|3|4|\n5\\|6|`7|8`\n9|\n10\n',
    [
      {
        type: 'table',
        align: [undefined, 'center'],
        header: ['a', 'b'],
        rows: [
          ['2', '3'],
          ['5|6', '`7|8`'],
          ['9', ''],
        ],
      },
      text('10'),
    ],
  ],
  ['a table with a wrong number of columns as text', 'a|b\n-|-|-', [text('a|b\n-|-|-')]],
])('parseMarkdownBlocks parses %s', (_, input, blocks) => expect(parseMarkdownBlocks(input)).toEqual(blocks));

test('a document has six levels of headings, and no empty paragraphs', () => {
  expect(parseMarkdownBlocks('\n\n\n\n', true)).toEqual([]);
  expect(parseMarkdownBlocks('\na\n\n###### b', true)).toEqual([text('a'), { type: 'heading', level: 6, text: 'b' }]);
});

test('quotes nest at most nine levels, and lists five', () => {
  const depthOf = (block: MarkdownBlock | undefined): number =>
    block?.type === 'quote' ? 1 + depthOf(block.blocks[0]) : 0;
  const [quoted] = parseMarkdownBlocks('> '.repeat(50) + 'x');
  expect(depthOf(quoted)).toBe(9);
  expect(JSON.stringify(quoted)).toContain(`"${'> '.repeat(41)}x"`);

  const items = Array.from({ length: 8 }, (_, level) => `${'  '.repeat(level)}- ${level}`);
  const lists = JSON.stringify(parseMarkdownBlocks(items.join('\n')));
  expect(lists.match(/"list"/g)).toHaveLength(5);
  expect(lists).toContain('["4","5","6","7"]');
});

test('a message holds at most 2000 table cells, in tables of up to 32 columns', () => {
  const row = (columns: number, cell: string) => Array.from({ length: columns }, () => cell).join('|');
  const table = (columns: number) =>
    [row(columns, 'a'), row(columns, '-'), ...Array(70).fill(row(columns, 'b'))].join('\n');
  expect(parseMarkdownBlocks(table(33))).toEqual([text(table(33))]);
  const [first, rest, ...more] = parseMarkdownBlocks(table(32));
  expect(first?.type === 'table' && first.rows.length).toBe(61);
  expect(rest).toEqual(text(Array(9).fill(row(32, 'b')).join('\n')));
  expect(more).toEqual([]);
});

test('a formula block holds at most 2052 characters', () => {
  const formula = (length: number) => `$$\n${'x'.repeat(length - 6)}\n$$`;
  expect([2052, 2053].map((length) => parseMarkdownBlocks(formula(length))[0]?.type)).toEqual(['math', 'text']);
});
