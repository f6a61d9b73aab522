import { expect, test } from 'vitest';
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';
import { locateQuote } from './locate-quote.ts';
import { parseQuoteTag, quoteTagsFor } from './quote-tag.ts';

const long = 'x'.repeat(1023);

test.each<[string, ReplyQuote | undefined, string[][]]>([
  ['nothing', undefined, []],
  ['only blanks', { text: ' \n ' }, []],
  ['a text without a place', { text: 'abc' }, [['quote', 'abc']]],
  ['blanks at its edges', { text: '  abc ', start: 10, end: 16 }, [['quote', 'abc', '12', '15']]],
  ['a carriage return, which costs the place', { text: 'a\r\nb', start: 0, end: 4 }, [['quote', 'a\nb']]],
  ['a place that is none', { text: 'abc', start: 5, end: 5 }, [['quote', 'abc']]],
  ['too much text', { text: `${long}yz`, start: 0, end: 1025 }, [['quote', `${long}y`, '0', '1024']]],
  ['an emoji across the limit', { text: `${long}😀` }, [['quote', long]]],
])('a reply quotes %s', (_, replyQuote, tags) => expect(quoteTagsFor({ replyQuote })).toEqual(tags));

test.each<[string, string[][], ReplyQuote | undefined]>([
  [
    'the first that has a text',
    [
      ['e', 'x'],
      ['quote', ' '],
      ['quote', 'abc', '12', '15'],
    ],
    { text: 'abc', start: 12, end: 15 },
  ],
  ['offsets of 8 digits', [['quote', 'abc', '00000012', '15']], { text: 'abc' }],
  ['offsets in the wrong order', [['quote', 'abc', '15', '12']], { text: 'abc' }],
  ['offsets that are no numbers', [['quote', 'abc', '1e1', '15']], { text: 'abc' }],
  ['control characters', [['quote', '\u0000a\u001b\tb\u007f']], { text: 'a\tb' }],
  ['a tag without a text', [['quote']], undefined],
])('reading %s', (_, tags, quote) => expect(parseQuoteTag(tags)).toEqual(quote));

test.each<[string, string, ReplyQuote, readonly [number, number] | undefined]>([
  ['where it was', 'one two one', { text: 'one', start: 8, end: 11 }, [8, 11]],
  ['moved by an edit, at the nearest place', 'one, two, one', { text: 'one', start: 8, end: 11 }, [10, 13]],
  ['between two equally near places, at the first', 'one--one', { text: 'one', start: 2.5 }, [0, 3]],
  ['with other line breaks', 'see:  one\n\ntwo', { text: 'one two', start: 0 }, [6, 14]],
  ['nowhere', 'three', { text: 'one' }, undefined],
])('a quote is found %s', (_, text, quote, place) => expect(locateQuote(text, quote)).toEqual(place));
