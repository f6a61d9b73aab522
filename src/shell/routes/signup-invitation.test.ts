import { expect, test } from 'vitest';
import { parseSignupInvitation } from './signup-invitation.ts';

const many = Array.from({ length: 9 }, (_, index) => `r${index}.example`);

test.each([
  [
    'relays of several parameters without duplicates',
    'relay=a.example,b.example&relay=wss://a.example/',
    ['wss://a.example', 'wss://b.example'],
    undefined,
  ],
  ['the first eight relays only', `relay=${many.join()}`, many.slice(0, 8).map((host) => `wss://${host}`), undefined],
  ['a name without control characters', 'relay=a.example&name=%00+An%0Aa%07+', ['wss://a.example'], 'Ana'],
  ['the first 48 characters of a name', `relay=a.example&name=${'x'.repeat(60)}`, ['wss://a.example'], 'x'.repeat(48)],
  [
    'a name without half an emoji at its end',
    `relay=a.example&name=${'x'.repeat(47)}🎈`,
    ['wss://a.example'],
    'x'.repeat(47),
  ],
  ['no name if it is empty', 'relay=a.example&name=%07', ['wss://a.example'], undefined],
])('parseSignupInvitation reads %s', (_, query, relays, name) =>
  expect(parseSignupInvitation(query)).toEqual({ relays, name }),
);

test('parseSignupInvitation returns null without a valid relay', () => {
  expect(parseSignupInvitation('relay=https://a.example&name=Ana')).toBeNull();
});
