import { expect, test } from 'vitest';
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';
import { locateQuote } from './locate-quote.ts';
import { parseQuoteTag, quoteTagsFor } from './quote-tag.ts';

const long = 'x'.repeat(1023);

test.each<[string, ReplyQuote | undefined, string[][]]>([
  ['nothing', undefined, []],
  ['only spaces', { text: ' \n ' }, []],
  ['a text without offsets', { text: 'abc' }, [['quote', 'abc']]],
  ['spaces at the edges of the text', { text: '  abc ', start: 10, end: 16 }, [['quote', 'abc', '12', '15']]],
  ['a carriage return, which drops the offsets', { text: 'a\r\nb', start: 0, end: 4 }, [['quote', 'a\nb']]],
  ['an empty range', { text: 'abc', start: 5, end: 5 }, [['quote', 'abc']]],
  ['a text over the limit', { text: `${long}yz`, start: 0, end: 1025 }, [['quote', `${long}y`, '0', '1024']]],
  ['an emoji across the limit', { text: `${long}😀` }, [['quote', long]]],
])('quoteTagsFor with %s', (_, replyQuote, tags) => expect(quoteTagsFor({ replyQuote })).toEqual(tags));

test.each<[string, string[][], ReplyQuote | undefined]>([
  [
    'several tags, the first of them empty',
    [
      ['e', 'x'],
      ['quote', ' '],
      ['quote', 'abc', '12', '15'],
    ],
    { text: 'abc', start: 12, end: 15 },
  ],
  ['offsets of 8 digits', [['quote', 'abc', '00000012', '15']], { text: 'abc' }],
  ['offsets in the wrong order', [['quote', 'abc', '15', '12']], { text: 'abc' }],
  ['offsets that are not decimal numbers', [['quote', 'abc', '1e1', '15']], { text: 'abc' }],
  ['control characters', [['quote', '\u0000a\u001b\tb\u007f']], { text: 'a\tb' }],
  ['a tag without a text', [['quote']], undefined],
])('parseQuoteTag with %s', (_, tags, quote) => expect(parseQuoteTag(tags)).toEqual(quote));

test.each<[string, string, ReplyQuote, readonly [number, number] | undefined]>([
  ['at its offsets', 'one two one', { text: 'one', start: 8, end: 11 }, [8, 11]],
  ['moved by an edit, at the nearest position', 'one, two, one', { text: 'one', start: 8, end: 11 }, [10, 13]],
  ['between two equally near positions, at the first', 'one--one', { text: 'one', start: 2.5 }, [0, 3]],
  ['with different line breaks', 'see:  one\n\ntwo', { text: 'one two', start: 0 }, [6, 14]],
  ['nowhere', 'three', { text: 'one' }, undefined],
])('locateQuote finds a quote %s', (_, text, quote, place) => expect(locateQuote(text, quote)).toEqual(place));
