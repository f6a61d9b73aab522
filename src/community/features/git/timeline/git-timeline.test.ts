import { expect, test } from 'vitest';
import { markdownToPlainSummary } from './markdown-to-plain-summary.ts';

test.each([
  [
    'removes markdown and keeps its text',
    '## Wind\n\n- **ten** [seconds](https://a.example) `late`',
    'Wind ten seconds late',
  ],
  ['removes images and code fences', '![x](https://a.example/b.png)\n```\n```\nhttps://a.example/c.mp4?x', ''],
  ['keeps links to web pages', 'see https://a.example/page <b>now</b><!-- a\nb -->', 'see https://a.example/page now'],
])('markdownToPlainSummary %s', (_, text, summary) => expect(markdownToPlainSummary(text).text).toBe(summary));

test('markdownToPlainSummary cuts a long text between words, or within a very long word', () => {
  expect(markdownToPlainSummary(`${'ab '.repeat(30)}`, 10)).toEqual({ text: 'ab ab ab…', truncated: true });
  expect(markdownToPlainSummary(`a ${'b'.repeat(30)}`, 10)).toEqual({ text: `a ${'b'.repeat(8)}…`, truncated: true });
});
