import { expect, test } from 'vitest';
import type { Rumor } from '#src/core/contracts/events.ts';
import { confirmedBadges, wornBadges } from './profile-badges.ts';

const [ana, issuer, other] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const addr = (id: string) => `30009:${issuer}:${id}`;
const event = (fields: Partial<Rumor>): Rumor => ({
  id: '',
  pubkey: issuer,
  kind: 8,
  created_at: 1,
  tags: [],
  content: '',
  ...fields,
});
const definition = (id: string, name: string) =>
  event({
    kind: 30_009,
    tags: [
      ['d', id],
      ['name', name],
      ['thumb', 'javascript:alert(1)'],
    ],
  });

test('confirmedBadges returns only badges that their issuer has awarded to the user', () => {
  const worn = wornBadges([
    ['e', 'stray'],
    ['a', addr('replaced')],
    ['a', addr('brave')],
    ['e', 'given'],
    ['a', addr('bold')],
    ['e', 'forged'],
    ['a', addr('bright')],
    ['e', 'to somebody else'],
  ]);
  const events = [
    definition('brave', 'Brave'),
    definition('bold', 'Bold'),
    definition('bright', 'Bright'),
    event({ id: 'given', tags: [['p', ana]] }),
    event({ id: 'forged', pubkey: other, tags: [['p', ana]] }),
    event({ id: 'to somebody else', tags: [['p', other]] }),
  ];
  expect(confirmedBadges(worn, events, ana).map(({ name, thumb }) => [name, thumb])).toEqual([['Brave', undefined]]);
});
