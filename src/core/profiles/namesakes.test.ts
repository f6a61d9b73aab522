import { beforeEach, expect, test, vi } from 'vitest';
import { subscribeNamesakes } from './distinct-name.ts';
import { disambiguateName, forgetNames, noteAuthorName } from './namesakes.ts';

const key = (end: string) => end.padStart(64, '0');
const ANA = key('a1b2');
const note = (pubkey: string, name: string) => noteAuthorName(pubkey, { metadata: { name } });

beforeEach(forgetNames);

test.each([
  ['Ana', 'Ana#a1b2'],
  ['ANA ', 'Ana#a1b2'],
  ['Аnа', 'Ana#a1b2'], // Two Cyrillic letters.
  ['A\u200bna', 'Ana#a1b2'],
  ['Ana #ffff', 'Ana#a1b2'],
  ['Ana 👑', 'Ana#a1b2'],
  ['A.n.a!', 'Ana#a1b2'],
  ['Anaʼ', 'Ana#a1b2'], // A letter that looks like an apostrophe.
  ['Anna', 'Ana'],
  ['👑', 'Ana'],
])('beside a user named "%s", Ana is shown as "%s"', (other, shown) => {
  note(ANA, 'Ana');
  note(key('7'), other);
  expect(disambiguateName(ANA, 'Ana')).toBe(shown);
});

test.each([
  ['Amara Lindqvist', 'Arnara Linclqvist'],
  ['William', 'VVilliam'],
  ['Arnold', 'ARNOLD'],
])('pairs of letters that look like one are treated as one: "%s" is shown with an id beside "%s"', (name, copy) => {
  note(ANA, name);
  note(key('7'), copy);
  expect(disambiguateName(ANA, name)).toBe(`${name}#a1b2`);
});

test('equal names whose keys have the same ending are shown with longer ids', () => {
  note(ANA, 'Ana');
  note(key('fa1b2'), 'Ana');
  expect([ANA, key('fa1b2')].map((pubkey) => disambiguateName(pubkey, 'Ana'))).toEqual(['Ana#0a1b2', 'Ana#fa1b2']);
});

test('names without letters get an id only if they are equal', () => {
  for (const [end, name] of [
    ['7', '👑'],
    ['8', '🌿'],
    ['9', '👑'],
  ] as const)
    note(key(end), name);
  expect(disambiguateName(key('7'), '👑')).toBe('👑#0007');
  expect(disambiguateName(key('8'), '🌿')).toBe('🌿');
});

test.each([
  ['the owner’s', key('1'), ['1', '2'], '1'],
  ['that of the only staff member', undefined, ['2'], '2'],
  ['none if several members are staff', undefined, ['2', '3'], undefined],
  ['none if no member is staff', key('9'), [], undefined],
])('the one of several equal names in a community that is shown without an id: %s', (_, owner, staff, plain) => {
  const place = { owner, isStaff: (pubkey: string) => staff.some((end) => key(end) === pubkey) };
  for (const end of ['1', '2', '3']) note(key(end), 'Ana');
  const shown = ['1', '2', '3'].filter((end) => disambiguateName(key(end), 'Ana', undefined, place) === 'Ana');
  expect(shown).toEqual(plain ? [plain] : []);
});

test.each([
  ['Ana#a1b2', 'Ana#a1b2#0007'],
  ['Ana#0007', 'Ana#0007'],
])('a name cannot imitate the id of another user: "%s" is shown as "%s"', (name, shown) =>
  expect(disambiguateName(key('7'), name)).toBe(shown),
);

test('a nickname is disambiguated like a name', () => {
  note(ANA, 'Ana');
  const nicknames = new Map([[key('7'), 'Ana']]);
  expect(disambiguateName(ANA, 'Ana', nicknames)).toBe('Ana#a1b2');
  expect(disambiguateName(key('7'), 'Ana', nicknames)).toBe('Ana#0007');
});

test('subscribeNamesakes notifies when another user takes or gives up a shown name', () => {
  note(ANA, 'Ana');
  const listener = vi.fn<() => void>();
  const stop = subscribeNamesakes(listener);
  note(key('8'), 'Clara');
  note(key('7'), 'ana');
  note(key('7'), 'Bob');
  expect(listener).toHaveBeenCalledTimes(2);
  expect(disambiguateName(ANA, 'Ana')).toBe('Ana');
  stop();
});
