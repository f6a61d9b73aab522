import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { extractQuoteText, rangeForQuoteOffsets } from './quote-text.ts';
import { applyRememberedQuoteHighlight, rememberCopiedQuote } from './remembered-quote.ts';
import { attachSelectedQuote, selectedQuoteFor } from './selected-quote.ts';

const message = (id: string, body: string) =>
  `<article data-event-id="${id}"><b>Ana</b><div data-quote-source data-quote-event="${id}">${body}</div></article>`;

const MATH = '<span data-math-source="x^2"><i>x</i>2</span>';
const BODY = `<p>one <b>two</b></p><p>three ${MATH} four</p><button>Copy</button><span aria-hidden="true">!</span>`;

beforeEach(() => {
  document.body.innerHTML = message('m1', BODY) + message('m2', '<p id="second">second</p>');
});
afterEach(() => vi.useRealTimers());

const find = (selector: string) => document.querySelector(selector) as Element;
const source = () => find('[data-quote-event="m1"]');

function select(start: Node, startOffset: number, end: Node, endOffset: number): void {
  getSelection()?.setBaseAndExtent(start, startOffset, end, endOffset);
}

test.each([
  ['paragraphs', BODY, 'one two\nthree x^2 four\n'],
  ['line breaks and images', 'a<br>b<img alt="cat"><img>c', 'a\nbcatc'],
  ['a table', '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td></tr></table>', 'a\tb\nc\n'],
  ['a part that quotes skip', 'a<i data-quote-skip>x</i>b', 'ab'],
])('extractQuoteText for a message with %s', (_, body, text) => {
  source().innerHTML = body;
  expect(extractQuoteText(source()).text).toBe(text);
});

test('selectedQuoteFor returns the selected text with its offsets, and includes a formula whole', () => {
  const [first, second] = source().querySelectorAll('p');
  select(find('b + div b').firstChild as Node, 1, find('[data-math-source] i').firstChild as Node, 1);
  expect(selectedQuoteFor('m1')).toEqual({ text: 'wo\nthree x^2', start: 5, end: 17 });
  expect(selectedQuoteFor('m2')).toBeUndefined();
  select(first as Node, 0, second as Node, 0);
  expect(selectedQuoteFor('m1')).toEqual({ text: 'one two', start: 0, end: 7 });
  const target = { id: 'm2', kind: 9, pubkey: 'p', created_at: 1, content: '', tags: [] };
  expect(attachSelectedQuote(target)).toBe(target);
});

test('a selection past the end of a message quotes it, unless it reaches another message', () => {
  const second = find('#second').firstChild as Node;
  select(second, 3, document.body, document.body.childNodes.length);
  expect(selectedQuoteFor('m2')).toEqual({ text: 'ond', start: 3, end: 6 });
  select(source().querySelector('p')?.firstChild as Node, 0, second, 3);
  expect([selectedQuoteFor('m1'), selectedQuoteFor('m2')]).toEqual([undefined, undefined]);
});

test('rangeForQuoteOffsets maps text offsets to a range in the document', () => {
  const extracted = extractQuoteText(source());
  expect(rangeForQuoteOffsets(extracted, 4, 7)?.toString()).toBe('two');
  expect(rangeForQuoteOffsets(extracted, 15, 16)?.toString()).toBe('x2'); // the rendered formula
  expect(rangeForQuoteOffsets(extracted, 900, 901)).toBeUndefined();
});

test('applyRememberedQuoteHighlight marks a quote once, and only shortly after it was remembered', async () => {
  vi.useFakeTimers();
  const marked = () => [...(CSS.highlights.get('ostrel-quote') ?? [])].map(String);
  rememberCopiedQuote({ text: 'two', start: 0, end: 3 });
  await applyRememberedQuoteHighlight(find('[data-event-id="m1"]'));
  expect(marked()).toEqual(['two']);
  vi.advanceTimersByTime(3000);
  expect(marked()).toEqual([]);
  await applyRememberedQuoteHighlight(source());
  expect(marked()).toEqual([]);
  rememberCopiedQuote({ text: 'two' });
  vi.advanceTimersByTime(15_000);
  await applyRememberedQuoteHighlight(source());
  expect(marked()).toEqual([]);
});
