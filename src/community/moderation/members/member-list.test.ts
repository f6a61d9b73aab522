import { expect, test } from 'vitest';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { GuestbookEntry } from '#src/community/protocol/guestbook/types.ts';
import type { Epoch, Role, Roster } from '#src/community/protocol/types.ts';
import { buildMemberRows, filterMemberRows, type MemberSort, sortMemberRows } from './member-rows.ts';
import { NO_SELECTION, pruneMemberSelection, toggleMemberSelection } from './member-selection.ts';

const people = ['ana', 'ben', 'cai', 'dov', 'eli', 'fay'] as const;
type Person = (typeof people)[number];
const key = (person: Person) => person as unknown as Pubkey;
const keys = (...some: Person[]) => some.map(key);

const entry = (person: Person, state: GuestbookEntry['state'], ms: number, fromSnapshot = false) =>
  [key(person), { pubkey: key(person), state, ms, fromSnapshot, rumorId: `${ms}` as EventId }] as const;
const role = (roleId: string, position: number): Role =>
  ({ roleId, name: roleId, position, permissions: 0n, scope: { kind: 'server' }, color: 0 }) as Role;
const roster: Roster = {
  roles: [role('captain', 1), role('mate', 2)],
  grants: [
    { member: key('cai'), roleIds: ['mate'] },
    { member: key('ben'), roleIds: ['mate', 'captain'] },
  ],
} as unknown as Roster;

const KEYS_CHANGED_MS = 1_000;

/**
 * Ana is the owner; Eli was left out by mistake; Fay has posted but isn't in any guestbook; Dov was carried over when
 * the keys changed.
 */
const rows = buildMemberRows({
  members: keys('fay', 'dov', 'cai', 'ben', 'ana'),
  coalesced: new Map([
    entry('ana', 'join', 1),
    entry('ben', 'join', 50),
    entry('cai', 'join', KEYS_CHANGED_MS, true),
    entry('dov', 'join', KEYS_CHANGED_MS, true),
    entry('eli', 'refounded', 40),
  ]),
  history: new Map([
    [key('ana'), [entry('ana', 'join', 1)[1]]],
    [key('ben'), [entry('ben', 'join', 50)[1]]],
    [key('cai'), [entry('cai', 'join', 20)[1], entry('cai', 'join', KEYS_CHANGED_MS, true)[1]]],
    [key('dov'), [entry('dov', 'join', 30, true)[1], entry('dov', 'join', KEYS_CHANGED_MS, true)[1]]],
    [key('eli'), [entry('eli', 'join', 3)[1], entry('eli', 'refounded', 40)[1]]],
  ]),
  banned: new Set(),
  lastWordsOf: new Map([
    [key('fay'), { epoch: 1n as Epoch, ms: KEYS_CHANGED_MS + 3_600_000 }],
    [key('cai'), { epoch: 1n as Epoch, ms: KEYS_CHANGED_MS - 1 }],
    [key('ben'), { epoch: 2n as Epoch, ms: KEYS_CHANGED_MS + 3_600_000 }],
  ]),
  seenMs: new Map([[key('fay'), 90]]),
  roster,
  currentEpoch: 2n as Epoch,
  keysChangedMs: KEYS_CHANGED_MS,
  owner: key('ana'),
  me: key('ben'),
  suspicious: new Set(),
});

test('buildMemberRows returns how and when each member joined', () => {
  const factsOf = (person: Person) => rows.find(({ pubkey }) => pubkey === key(person));
  expect(factsOf('fay')).toMatchObject({ joinKind: 'observed', joinMs: undefined, behind: true, lastSeenMs: 90 });
  expect(factsOf('dov')).toMatchObject({ joinKind: 'snapshot', joinMs: 30, behind: false });
  // A key change doesn't change a member's join date or mark them as behind.
  expect(factsOf('cai')).toMatchObject({ joinKind: 'join', joinMs: 20, behind: false });
  // A person who was locked out can still write such a join, with any date.
  expect(factsOf('eli')).toMatchObject({ joinKind: 'claimed', joinMs: undefined, omitted: true });
});

test.each<[string, Parameters<typeof filterMemberRows>[1], Person[]]>([
  ['all members except omitted ones', {}, ['ana', 'ben', 'cai', 'dov', 'fay']],
  ['omitted members', { omittedOnly: true }, ['eli']],
  ['holders of a role', { roleIds: ['captain'] }, ['ben']],
  ['members without a role', { noRole: true }, ['ana', 'dov', 'fay']],
  ['members with old keys', { behindOnly: true }, ['fay']],
  [
    'members with a matching name',
    { query: ' Smith ', nameMatch: (_, query) => query === 'smith' },
    ['ana', 'ben', 'cai', 'dov', 'fay'],
  ],
  ['a member by the beginning of the key', { query: 'CA', nameMatch: () => false }, ['cai']],
])('filterMemberRows returns %s', (_, filter, expected) => {
  const found = filterMemberRows(rows, filter).map(({ pubkey }) => pubkey);
  expect(found.toSorted()).toEqual(keys(...expected));
});

test.each<[MemberSort, Person[]]>([
  ['role', ['ana', 'ben', 'cai', 'dov', 'fay']],
  ['joined-newest', ['ben', 'dov', 'cai', 'ana', 'fay']],
  ['joined-oldest', ['ana', 'cai', 'dov', 'ben', 'fay']],
  ['seen', ['fay', 'ana', 'ben', 'cai', 'dov']],
  ['name', ['fay', 'dov', 'cai', 'ben', 'ana']],
])('sorted by %s, suspicious members still come first', (sort, expected) => {
  const compareNames = (a: Pubkey, b: Pubkey) => (a < b ? 1 : -1);
  const suspect = { ...rows[0]!, pubkey: 'zoe' as Pubkey, suspicious: true, isOwner: false };
  const sorted = sortMemberRows([...filterMemberRows(rows, {}), suspect], sort, compareNames);
  expect(sorted.map(({ pubkey }) => pubkey)).toEqual(['zoe', ...expected]);
});

test('Shift selects a range of members, and those no longer shown are deselected', () => {
  const shown = keys(...people);
  const one = toggleMemberSelection(NO_SELECTION, shown, key('ben'), false);
  const range = toggleMemberSelection(one, shown, key('dov'), true);
  expect([...range.selected]).toEqual(keys('ben', 'cai', 'dov'));
  const without = toggleMemberSelection(range, shown, key('cai'), false);
  expect([...toggleMemberSelection(without, shown, key('eli'), true).selected]).toEqual(keys('ben'));

  expect(pruneMemberSelection(range, new Set(shown))).toBe(range);
  const pruned = pruneMemberSelection(range, new Set(keys('cai', 'eli')));
  expect(pruned).toEqual({ selected: new Set(keys('cai')), anchor: undefined });
  // Without an anchor, a shift-click selects one member.
  expect([...toggleMemberSelection(pruned, keys('cai', 'eli'), key('eli'), true).selected]).toEqual(keys('cai', 'eli'));
});
