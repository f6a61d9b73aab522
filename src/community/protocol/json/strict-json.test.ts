import { describe, expect, test } from 'vitest';
import {
  boundedBigInt,
  isTainted,
  NOT_AN_INTEGER,
  parseLenientJson,
  parseStrictJson,
  parseStrictObject,
  parseStringArray,
} from './strict-json.ts';

test.each([
  '{"a":[1,-2.5e3,true,false,null,"\\u00e9\\n\\ud83d\\ude00"],"b":{"":{}},"c":[]}',
  ' \t{ "a" : [ ] , "b" : "\\"\\\\/" }\r\n',
  '"é"',
  '-0',
])('parseStrictJson reads %s like JSON.parse', (text) => expect(parseStrictJson(text)).toEqual(JSON.parse(text)));

test.each([
  ['', 0],
  ['{"a":1}x', 7],
  ['{"a":1,}', 7],
  ['[1,]', 3],
  ['[1 2]', 3],
  ['{a:1}', 1],
  ['nul', 0],
  ['01', 1],
  ['"a\nb"', 0],
  ['"\\x"', 0],
  [`${'['.repeat(128)}${']'.repeat(128)}`, 127],
])('parseStrictJson rejects %j with the position of the error', (text, at) => {
  expect(() => parseStrictJson(text)).toThrow(`bad JSON at ${at}`);
});

test('parseStrictJson accepts 127 nested lists', () => {
  const text = `${'['.repeat(127)}${']'.repeat(127)}`;
  expect(JSON.stringify(parseStrictJson(text))).toBe(text);
});

describe('numbers', () => {
  const read = (text: string) => parseStrictObject(text, new Set(['v']));

  test.each([
    ['{"v":18446744073709551615}', { v: 18446744073709551615n }],
    ['{"v":-3}', { v: -3n }],
    ['{"v":1.5}', { v: NOT_AN_INTEGER }],
    ['{"v":-0}', { v: NOT_AN_INTEGER }],
    ['{"v":1e3}', { v: NOT_AN_INTEGER }],
    ['{"w":3}', { w: 3 }],
    ['{"v":[1]}', { v: [1] }],
  ])('parseStrictObject reads %s with exact integers for the given keys', (text, value) =>
    expect(read(text)).toEqual(value),
  );

  test('parseLenientJson marks numbers that are not written as integers', () => {
    const list = parseLenientJson('[10,1.0,1.5]') as unknown[];
    expect(list[0]).toBe(10);
    expect(list[1]).not.toBe(1);
    expect(JSON.stringify(list)).toBe('[10,1,1.5]');
  });

  test.each([
    [5n, 5n],
    [6n, undefined],
    [-1n, undefined],
    [5, undefined],
  ])('boundedBigInt(%s, 5n)', (value, bounded) => expect(boundedBigInt(value, 5n)).toBe(bounded));
});

test('a duplicate key marks its object as tainted, and the last value is kept', () => {
  expect(parseStrictObject('{"a":1,"a":2}')).toBeUndefined();
  const outer = parseStrictObject('{"in":{"a":1,"a":2}}');
  expect(outer).toEqual({ in: { a: 2 } });
  expect([isTainted(outer), isTainted(outer?.in)]).toEqual([false, true]);
});

test('parseStrictObject reads __proto__ as an ordinary key', () => {
  const value = parseStrictObject('{"__proto__":{"admin":true}}');
  expect(Object.keys(value ?? {})).toEqual(['__proto__']);
  expect(value?.admin).toBeUndefined();
});

test.each([
  ['parseStrictObject', (text: string) => parseStrictObject(`{"a":[${text}]}`)],
  ['parseStrictObject for a key', (text: string) => parseStrictObject(`{${text}:1}`)],
  ['parseLenientJson', (text: string) => parseLenientJson(text)],
  ['parseStringArray', (text: string) => parseStringArray(`[${text}]`)],
])('%s rejects a lone surrogate', (_, parse) => {
  expect(parse('"\\ud800"')).toBeUndefined();
  expect(parse('"\\ud83d\\ude00"')).toBeDefined();
});

test.each([
  ['["a","b"]', ['a', 'b']],
  ['["a",1]', undefined],
  ['{}', undefined],
  ['[', undefined],
])('parseStringArray reads %s', (text, list) => expect(parseStringArray(text)).toEqual(list));

test.each(['[]', 'null', '1', '{'])('parseStrictObject returns undefined for %s', (text) =>
  expect(parseStrictObject(text)).toBeUndefined(),
);
