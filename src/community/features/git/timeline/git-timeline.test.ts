import { expect, test } from 'vitest';
import { markdownToPlainSummary } from './markdown-to-plain-summary.ts';

test.each([
  ['marks go, words stay', '## Wind\n\n- **ten** [seconds](https://a.example) `late`', 'Wind ten seconds late'],
  ['pictures and fences say nothing', '![x](https://a.example/b.png)\n```\n```\nhttps://a.example/c.mp4?x', ''],
  ['addresses of pages stay', 'see https://a.example/page <b>now</b><!-- a\nb -->', 'see https://a.example/page now'],
])('the summary of a text: %s', (_, text, summary) => expect(markdownToPlainSummary(text).text).toBe(summary));

test('a long text ends at a word, unless that would take too much of it', () => {
  expect(markdownToPlainSummary(`${'ab '.repeat(30)}`, 10)).toEqual({ text: 'ab ab ab…', truncated: true });
  expect(markdownToPlainSummary(`a ${'b'.repeat(30)}`, 10)).toEqual({ text: `a ${'b'.repeat(8)}…`, truncated: true });
});
