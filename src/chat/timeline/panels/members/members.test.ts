import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { findMembers, sortByName } from './member-names.ts';
import { sectionsByPresence, sectionsByRole, type RoleSection } from './plan-member-sections.ts';

const key = (digit: string) => digit.repeat(64) as Pubkey;
const [ada, ben, cleo, dan, eve] = ['a', 'b', 'c', 'd', 'e'].map(key) as [Pubkey, Pubkey, Pubkey, Pubkey, Pubkey];
const section = (id: string, ...members: Pubkey[]): RoleSection => ({ id, name: id, color: 0, members });
const names = { first: 'first', rest: 'rest' };
const outline = (sections: readonly { readonly id: string; readonly members: readonly Pubkey[] }[]) =>
  sections.map(({ id, members }) => `${id}: ${members.map(([digit]) => digit).join('')}`);

test('each member is in one section: the first role or “online”, or else “offline”', () => {
  const plan = {
    people: [ada, ben, cleo, dan],
    roleSections: [section('crew', cleo, ben), section('cooks', ben, dan)],
  };
  const presence = new Map([
    [ada, 'online'],
    [ben, 'away'],
    [cleo, 'online'],
  ] as const);
  expect(outline(sectionsByPresence(plan, presence, names))).toEqual(['crew: bc', 'online: a', 'offline: d']);
  expect(outline(sectionsByRole({ ...plan, roleSections: [section('crew', cleo)] }, new Set([ben]), names))).toEqual([
    'admins: b',
    'crew: c',
    'members: ad',
  ]);
});

test('sortByName and findMembers use a member’s nickname before the profile name', () => {
  const profiles = new Map([
    [ada, { name: 'Room 10' }],
    [ben, { name: 'room 2', nip05: 'ben@tower.example' }],
    [cleo, { name: 'Zoe' }],
    [eve, { name: 'Yara', display_name: 'Aaron' }],
  ]);
  const nicknames = new Map([[cleo as string, 'Ápril']]);
  const around = { nicknames, profiles };
  expect(sortByName([dan, eve, ada, ben, cleo], around, 'en')).toEqual([cleo, ben, ada, eve, dan]);
  const find = (text: string) => [...(findMembers([ada, ben, cleo, dan], text, around) ?? ['all'])];
  expect(['  @ ', '@ROOM', 'tower 2', 'zoe', 'dddddddd', 'dddd', 'npub1'].map((text) => find(text).length)).toEqual([
    1, 2, 1, 1, 1, 0, 4,
  ]);
});
