import { expect, test } from 'vitest';
import { setSovraBadgeVisible, setSovraMembership } from './change-membership.ts';
import { parseSovraMembership } from './membership.ts';

test.each([
  ['an empty object', {}, { since: 0 }],
  ['a complete membership', { since: 5, badge: false, name: 'gold', frame: 'ice', effect: 'stars' }, 'the same'],
  ['invalid values', { since: '5', badge: 'false', name: 'neon', frame: 7, effect: 'constructor' }, { since: 0 }],
  ['an array', [], undefined],
  ['null', null, undefined],
  ['a string', 'yes', undefined],
])('parseSovraMembership reads %s', (_, stored, expected) => {
  expect(parseSovraMembership({ name: 'Ana', sarvik_sovra: stored })).toEqual(
    expected === 'the same' ? stored : expected,
  );
});

test('setSovraMembership keeps the other profile fields, their order and a hidden badge', () => {
  const profile = { name: 'Ana', sarvik_sovra: { since: 5, badge: false, name: 'neon', other: 1 }, bot: true };
  const styled = setSovraMembership(profile, { since: 5, frame: 'ice', name: undefined });
  expect(JSON.stringify(styled)).toBe(
    '{"name":"Ana","sarvik_sovra":{"since":5,"badge":false,"frame":"ice"},"bot":true}',
  );
  expect(setSovraMembership(styled, undefined)).toEqual({ name: 'Ana', bot: true });
});

test('setSovraBadgeVisible changes nothing but the badge', () => {
  const hidden = setSovraBadgeVisible({ sarvik_sovra: { since: 5, other: 1 } }, false);
  expect(hidden).toEqual({ sarvik_sovra: { since: 5, other: 1, badge: false } });
  expect(setSovraBadgeVisible(hidden!, true)).toEqual({ sarvik_sovra: { since: 5, other: 1 } });
  expect(setSovraBadgeVisible({ name: 'Ana' }, false)).toBeUndefined();
});
