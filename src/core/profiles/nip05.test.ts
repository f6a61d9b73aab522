import { expect, test } from 'vitest';
import { parseNip05 } from './nip05.ts';

test.each([
  ['@Ana@Example.ORG', { name: 'Ana', domain: 'example.org', address: 'Ana@example.org', display: 'Ana@example.org' }],
  [' example.org ', { name: '_', domain: 'example.org', address: '_@example.org', display: 'example.org' }],
  ['', undefined],
  ['@', undefined],
  ['ana@localhost', undefined],
  ['ana@a..org', undefined],
  ['a b@example.org', undefined],
  ['ana@example.org@evil.example', undefined],
])('parseNip05(%j)', (text, address) => expect(parseNip05(text)).toEqual(address));
