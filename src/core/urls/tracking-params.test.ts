import { expect, test } from 'vitest';
import { splitTrailingPunctuation, stripTrackingParams, stripUrlTrackingParams } from './tracking-params.ts';

test.each([
  ['global names and prefixes', 'https://a.example/?utm_source=x&id=5&gclid=y#top', 'https://a.example/?id=5#top'],
  ['the question mark of an emptied query', 'https://a.example/?fbclid=x#a?b', 'https://a.example/#a?b'],
  ['upper-case and encoded names', 'https://a.example/?UTM_x=1&%75tm_y=2&q=%C3%9C', 'https://a.example/?q=%C3%9C'],
  ['empty parameters, but only together with others', 'https://a.example/?a&&b&utm_x', 'https://a.example/?a&b'],
  [
    'names that one service uses',
    'https://m.youtube.com/watch?v=1&t=5&si=x&feature=y',
    'https://m.youtube.com/watch?v=1&t=5',
  ],
  ['names that one service uses', 'https://x.com/a/status/1?t=5&s=20', 'https://x.com/a/status/1'],
  [
    'names on a national host of a service',
    'https://www.google.co.uk/search?q=a&ved=1&ei=2',
    'https://www.google.co.uk/search?q=a',
  ],
  [
    'extra parts of a product path',
    'https://www.amazon.de/Some-Name/dp/B012345678/ref=x?th=1#r',
    'https://www.amazon.de/dp/B012345678#r',
  ],
  ['extra parts of a product path', 'https://amazon.com/gp/aw/d/B012345678', 'https://amazon.com/dp/B012345678'],
  [
    'names after a short product path',
    'https://amazon.com/dp/B012345678?th=1&x=2',
    'https://amazon.com/dp/B012345678?x=2',
  ],
])('stripUrlTrackingParams removes %s: %s', (_, url, cleaned) => expect(stripUrlTrackingParams(url)).toBe(cleaned));

test.each([
  ['https://a.example/?a&&b'],
  ['https://notyoutube.com/?si=x'],
  ['https://google.com.attacker.example/?ved=x'],
  ['https://a.example/?%zz=1'],
  ['ftp://a.example/?utm_x=1'],
  ['https://[/?utm_x=1'],
])('stripUrlTrackingParams leaves %s unchanged', (url) => expect(stripUrlTrackingParams(url)).toBe(url));

test('stripTrackingParams cleans the links in a text, and keeps the text around them', () => {
  const text = 'See (https://a.example/b_(c)?utm_x=1), https://a.example/?q=1. HTTP://a.example/?utm_y=2&q=(1)!';
  expect(stripTrackingParams(text)).toBe(
    'See (https://a.example/b_(c)), https://a.example/?q=1. HTTP://a.example/?q=(1)!',
  );
});

test.each([
  ['https://a.example/b_(c)).', 'https://a.example/b_(c)', ').'],
  ['https://a.example/b?!', 'https://a.example/b', '?!'],
  ['https://a.', 'https://a.', ''],
])('splitTrailingPunctuation separates the punctuation after the URL in %s', (text, url, trailing) => {
  expect(splitTrailingPunctuation(text)).toEqual({ url, trailing });
});

test('stripTrackingParams handles a URL with hundreds of thousands of brackets', () => {
  const text = `https://a.example/?utm_x=${'()'.repeat(100_000)}${')'.repeat(100_000)}x`;
  expect(stripTrackingParams(text)).toBe('https://a.example/');
});
