import { expect, test } from 'vitest';
import { activeFormats, toggleFormat } from './toggle-format.ts';
import type { FormatKind, SelectedText } from './types.ts';

/** Square brackets mark the selection, "^" the caret. */
function read(marked: string): SelectedText {
  const caret = marked.indexOf('^');
  if (caret >= 0) return { text: marked.replace('^', ''), start: caret, end: caret };
  return { text: marked.replace(/[[\]]/g, ''), start: marked.indexOf('['), end: marked.indexOf(']') - 1 };
}

function write({ text, start, end }: SelectedText): string {
  if (start === end) return `${text.slice(0, start)}^${text.slice(start)}`;
  return `${text.slice(0, start)}[${text.slice(start, end)}]${text.slice(end)}`;
}

test.each<[kind: FormatKind, before: string, after: string]>([
  ['bold', 'a [word] here', 'a **[word]** here'],
  ['bold', 'a **[word]** here', 'a [word] here'],
  ['bold', 'a [**word**] here', 'a [word] here'],
  ['italic', '**[word]**', '***[word]***'],
  ['italic', '***[word]***', '**[word]**'],
  ['bold', '***[word]***', '*[word]*'],
  ['bold', '**__[word]__**', '__[word]__'],
  ['bold', '**_[word]__**', '**_**[word]**__**'],
  ['bold', 'so ^', 'so **^**'],
  ['bold', 'so **^**', 'so ^'],
  ['italic', 'a[ word ]b', 'a *[word]* b'],
  ['code', 'a [word]', 'a `[word]`'],
  ['spoiler', '[word]', '||[word]||'],
  ['strike', '[word]', '~~[word]~~'],
  // In a selection of several lines, each non-empty line gets its own markers.
  ['bold', '[one\n\ntwo]', '**[one**\n\n**two**]'],
  ['bold', '**[one**\n\n**two**]', '[one\n\ntwo]'],
  ['bold', '**[one**\n**two]**', '[one\ntwo]'],
  ['bold', '[**one**\ntwo]', '[**one**\n**two**]'],
  // Code in several lines becomes a fenced block.
  ['code', '[one\ntwo]', '```\n[one\ntwo]\n```'],
  ['code', 'a\n```ts\n[one\ntwo]\n```\nb', 'a\n[one\ntwo]\nb'],
  ['code', 'a [one\ntwo] b', 'a \n```\n[one\ntwo]\n```\n b'],
  ['quote', 'one\ntw^o', 'one\n> tw^o'],
  ['quote', '\n^', '\n> ^'],
  ['quote', '^\n', '> ^\n'],
  ['quote', '[>one\n> two\n>>> three]', '[one\ntwo\nthree]'],
  ['quote', '[> one\n\ntwo]', '> [> one\n> \n> two]'],
  ['quote', '[one\n]two', '> [one\n]two'],
  ['quote', '>^ one', '^one'],
])('toggleFormat toggles %s on %j', (kind, before, after) => {
  const { text, start, end } = read(before);
  expect(write(toggleFormat(text, start, end, kind))).toBe(after);
});

test.each<[marked: string, kinds: FormatKind[]]>([
  ['***[word]***', ['bold', 'italic']],
  ['> **__[word]__**', ['quote', 'bold', 'underline']],
  ['> [**one**\n> **two**]', ['quote']],
  ['**[one]', []],
  ['> **^**', []],
])('activeFormats(%j)', (marked, kinds) => {
  const { text, start, end } = read(marked);
  expect([...activeFormats(text, start, end)]).toEqual(kinds);
});
