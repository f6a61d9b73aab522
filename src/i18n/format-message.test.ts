import { parse } from '@formatjs/icu-messageformat-parser';
import { expect, test } from 'vitest';
import { formatMessage, type MessageValues } from './format-message.ts';

const bold = (parts: unknown[]) => `*${parts.join('')}*`;
const MEMBERS = '{count, plural, =0 {nobody} one {# member} other {# members}} in <b>{name}</b>';

test.each<[string, string, MessageValues, string]>([
  ['en', "It's {name}'s", { name: 'Ana' }, "It's Ana's"],
  ['en', "Write '{name}' as it is", {}, 'Write {name} as it is'],
  ['en', '{a}{b}{c}', { a: 0, b: undefined, c: 12n }, '012'],
  ['en', MEMBERS, { count: 0, name: 'x', b: bold }, 'nobody in *x*'],
  ['en', MEMBERS, { count: 1, name: 'x', b: bold }, '1 member in *x*'],
  ['de', MEMBERS, { count: 1_200, name: 'x', b: bold }, '1.200 members in *x*'],
  ['en', '{n, plural, offset:1 one {you and # other} other {you and # others}}', { n: 2 }, 'you and 1 other'],
  ['en', '{n, selectordinal, one {#st} two {#nd} few {#rd} other {#th}}', { n: 22 }, '22nd'],
  ['en', '{kind, select, image {An image} other {A file}}', { kind: 'constructor' }, 'A file'],
])('formatMessage in %s formats %j with %o', (locale, text, values, result) => {
  expect(formatMessage(text, locale, values)).toBe(result);
  expect(formatMessage(JSON.parse(JSON.stringify(parse(text))) as [], locale, values)).toBe(result);
});

test('formatMessage throws if a value is missing', () => {
  expect(() => formatMessage('Hi {name}', 'en', {})).toThrow('lacks its value "name"');
});

test('formatMessage throws for a number or date format', () => {
  expect(() => formatMessage('{part, number, percent}', 'en', { part: 0.5 })).toThrow('"part"');
});
