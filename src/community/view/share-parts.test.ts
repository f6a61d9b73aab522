import { expect, test } from 'vitest';
import { shareParts } from './share-parts.ts';

const hello = { rumorId: 'a', tags: [['p', 'x']] };
const parts = () => ({
  messages: [hello],
  quarantined: new Set(['a']),
  reactions: new Map([['a', new Map([['+', { reactors: new Map([['ana', '1']]) }]])]]),
  nextChangeMs: undefined,
});

test.each([
  ['a new message', { messages: [hello, { rumorId: 'b', tags: [] }] }],
  ['an edited message', { messages: [{ ...hello, tags: [['edited', '1']] }] }],
  ['spam', { quarantined: new Set(['b']) }],
  ['a changed reaction', { reactions: new Map([['a', new Map([['+', { reactors: new Map([['ben', '2']]) }]])]]) }],
  ['a changed time', { nextChangeMs: 5 }],
])('shareParts keeps the identity of all other parts with %s', (_, change) => {
  const last = parts();
  const next = { ...parts(), ...change };
  const shared = shareParts<object>(last, next);
  expect(shared).toEqual(next);
  for (const [name, part] of Object.entries(shared)) expect(part === Reflect.get(last, name)).toBe(!(name in change));
});
