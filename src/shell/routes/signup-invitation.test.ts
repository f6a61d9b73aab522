import { expect, test } from 'vitest';
import { parseSignupInvitation } from './signup-invitation.ts';

const many = Array.from({ length: 9 }, (_, index) => `r${index}.example`);

test.each([
  [
    'relays of several parameters once each',
    'relay=a.example,b.example&relay=wss://a.example/',
    ['wss://a.example', 'wss://b.example'],
    undefined,
  ],
  ['the first eight relays', `relay=${many.join()}`, many.slice(0, 8).map((host) => `wss://${host}`), undefined],
  ['a name without control characters', 'relay=a.example&name=%00+An%0Aa%07+', ['wss://a.example'], 'Ana'],
  ['48 letters of a name', `relay=a.example&name=${'x'.repeat(60)}`, ['wss://a.example'], 'x'.repeat(48)],
  ['no half of an emoji', `relay=a.example&name=${'x'.repeat(47)}🎈`, ['wss://a.example'], 'x'.repeat(47)],
  ['no empty name', 'relay=a.example&name=%07', ['wss://a.example'], undefined],
])('reads %s', (_, query, relays, name) => expect(parseSignupInvitation(query)).toEqual({ relays, name }));

test('an invitation without a relay is none', () => {
  expect(parseSignupInvitation('relay=https://a.example&name=Ana')).toBeNull();
});
