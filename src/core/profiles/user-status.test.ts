import { expect, test } from 'vitest';
import { nowSeconds } from '../clock.ts';
import { parseUserStatus } from './user-status.ts';

const statusOf = (content: string, ...tags: string[][]) => {
  const { status } = parseUserStatus({ id: 'e', pubkey: 'ana', kind: 30_315, created_at: 1, content, tags });
  return status && [status.content, status.link, status.expiration];
};
const soon = nowSeconds() + 60;

test.each([
  ['returns no status for blank content', '  ', [], undefined],
  ['returns no status that has expired', 'Away', [['expiration', '1']], undefined],
  [
    'trims the content and returns a future expiration',
    ' Away ',
    [['expiration', `${soon}`]],
    ['Away', undefined, soon],
  ],
  ['ignores an invalid expiration', 'Away', [['expiration', 'never']], ['Away', undefined, undefined]],
  ['returns a web link', 'Away', [['r', 'https://a.example/b']], ['Away', 'https://a.example/b', undefined]],
  ['drops a javascript: link', 'Away', [['r', 'javascript:alert(1)']], ['Away', undefined, undefined]],
])('parseUserStatus %s', (_, content, tags, expected) => {
  expect(statusOf(content, ...tags)).toEqual(expected);
});
