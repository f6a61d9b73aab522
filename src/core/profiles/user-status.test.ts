import { expect, test } from 'vitest';
import { nowSeconds } from '../clock.ts';
import { parseUserStatus } from './user-status.ts';

const statusOf = (content: string, ...tags: string[][]) => {
  const { status } = parseUserStatus({ id: 'e', pubkey: 'ana', kind: 30_315, created_at: 1, content, tags });
  return status && [status.content, status.link, status.expiration];
};
const soon = nowSeconds() + 60;

test.each([
  ['blanks only', '  ', [], undefined],
  ['one that has expired', 'Away', [['expiration', '1']], undefined],
  ['one that still holds', ' Away ', [['expiration', `${soon}`]], ['Away', undefined, soon]],
  ['a time that is none', 'Away', [['expiration', 'never']], ['Away', undefined, undefined]],
  ['a web link', 'Away', [['r', 'https://a.example/b']], ['Away', 'https://a.example/b', undefined]],
  ['another link', 'Away', [['r', 'javascript:alert(1)']], ['Away', undefined, undefined]],
])('a status of %s', (_, content, tags, expected) => {
  expect(statusOf(content, ...tags)).toEqual(expected);
});
