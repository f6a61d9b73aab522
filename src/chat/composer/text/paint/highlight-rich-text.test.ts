import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RichTextAtom } from '../model/types.ts';
import { RichFlag, highlightRichText } from './highlight-rich-text.ts';

const LETTERS: Readonly<Record<string, number>> = {
  m: RichFlag.MARKER,
  b: RichFlag.BOLD,
  i: RichFlag.ITALIC,
  u: RichFlag.UNDERLINE,
  s: RichFlag.STRIKE,
  p: RichFlag.SPOILER,
  c: RichFlag.CODE,
  l: RichFlag.LINK,
  q: RichFlag.QUOTE,
  h: RichFlag.HEADING,
  t: RichFlag.SUBTEXT,
  B: RichFlag.CODE_BLOCK,
  L: RichFlag.LIST,
};

/** Each run, followed by letters for its flags. */
const show = (text: string): string[] =>
  highlightRichText(text, []).map(
    ({ text: run, flags }) =>
      `${run}/${Object.entries(LETTERS)
        .filter(([, flag]) => flags & flag)
        .map(([letter]) => letter)
        .join('')}`,
  );

test.each<[text: string, runs: string[]]>([
  ['**a** *b*', ['**/mb', 'a/b', '**/mb', ' /', '*/mi', 'b/i', '*/mi']],
  ['***a***', ['**/mb', '*/mbi', 'a/bi', '*/mbi', '**/mb']],
  ['||a ~~b~~||', ['||/mp', 'a /p', '~~/msp', 'b/sp', '~~/msp', '||/mp']],
  ['__a__ snake_case_x 2 * 3 * 4', ['__/mu', 'a/u', '__/mu', ' snake_case_x 2 * 3 * 4/']],
  ['\\*a*', ['\\/m', '*a*/']],
  ['¯\\_(ツ)_/¯', ['¯\\_(ツ)_/¯/']],
  ['`**a**` \\`b`', ['`/mc', '**a**/c', '`/mc', ' /', '\\/m', '`b`/']],
  ['see https://a.example/b_c_d.', ['see /', 'https://a.example/b_c_d/l', './']],
  ['## a *b*', ['## /m', 'a /h', '*/mih', 'b/ih', '*/mih']],
  ['-# a', ['-# /m', 'a/t']],
  ['#a', ['#a/']],
  [' 10. *a*', [' 10. /L', '*/mi', 'a/i', '*/mi']],
  ['> > a\n>b', ['> > /mq', 'a/q', '\n>b/']],
  ['>>> a\nb', ['>>> /mq', 'a/q', '\n/', 'b/q']],
  ['~~~js\n**a**\n  ```\nb', ['~~~js/mB', '\n/', '**a**/B', '\n/', '  ```/mB', '\nb/']],
  ['```\n>>> a', ['```/mB', '\n/', '>>> a/B']],
])('highlightRichText(%j)', (text, runs) => expect(show(text)).toEqual(runs));

test('markdown characters inside a mention are ignored, but formatting around it applies', () => {
  const atom: RichTextAtom = { cStart: 2, cEnd: 71, dStart: 2, dEnd: 7, pubkey: 'a1'.repeat(32) as Pubkey };
  const mention = highlightRichText('**@a_b*** _', [atom]).find(({ flags }) => flags & RichFlag.MENTION);
  expect(mention).toEqual({ text: '@a_b*', flags: RichFlag.MENTION | RichFlag.BOLD });
});

test('highlightRichText gives a range the same flags as in the whole text', () => {
  const text = '```\n*a*\n```\n>>> b\n*c*';
  const from = text.indexOf('*c*');
  expect(highlightRichText(text, [], from)).toEqual(highlightRichText(text, []).slice(-3));
  expect(highlightRichText(text, [], 4, 7)).toEqual([{ text: '*a*', flags: RichFlag.CODE_BLOCK }]);
});
