import { expect, test } from 'vitest';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { buildGroupPinTags, parseGroupPinRefs } from './group-pins.ts';
import { foldGroupState } from './group-state.ts';
import { mergeRelayGroups, parseGroupMetadata, relayGroupsFromEvents, unlistedGroupIds } from './relay-group.ts';
import { foldRelayInbox } from './relay-inbox.ts';
import { parseRelayMembers } from './relay-members.ts';

const relay = 'wss://groups.example' as RelayUrl;
const [ann, ben] = ['a'.repeat(64), 'b'.repeat(64)] as [Pubkey, Pubkey];
const event = (kind: number, tags: string[][], created_at = 1, pubkey = 'relay'): Rumor => ({
  id: `${kind} ${created_at} ${JSON.stringify(tags)}`,
  kind,
  tags,
  created_at,
  pubkey,
  content: '',
});
const group = (id: string, name: string, created_at?: number) =>
  event(
    39000,
    [
      ['d', id],
      ['name', name],
    ],
    created_at,
  );

test.each([
  [
    'a name',
    [
      ['name', 'Cooks'],
      ['name', 'x'],
    ],
    { name: 'Cooks', isPrivate: false, supportedKinds: undefined },
  ],
  ['no name', [['name', '']], { name: 'g' }],
  ['control characters in its name', [['name', '\u202Eyou\n\u2066 owe']], { name: 'you owe' }],
  ['a name that is too long', [['name', 'x'.repeat(1_000)]], { name: 'x'.repeat(100) }],
  [
    'flags of any value',
    [['private', 'false'], ['closed'], ['livekit']],
    { isPrivate: true, isClosed: true, hasLivekit: true },
  ],
  ['some supported kinds', [['supported_kinds', '9', 'x', '1.5']], { supportedKinds: [9] }],
  ['no supported kinds', [['supported_kinds']], { supportedKinds: [] }],
])('parseGroupMetadata reads a group with %s', (_, tags, expected) => {
  expect(parseGroupMetadata(event(39000, [['d', 'g'], ...tags]), relay)).toMatchObject(expected);
});

test('parseGroupMetadata returns undefined for an event without an id or of another kind', () => {
  expect(
    [event(39000, [['name', 'x']]), event(39001, [['d', 'g']])].map((each) => parseGroupMetadata(each, relay)),
  ).toEqual([undefined, undefined]);
});

test.each([
  [
    'the newest event of a group wins',
    [group('a', 'old'), group('b', 'B', 5)],
    [group('a', 'new', 2), group('b', 'late', 4)],
    ['B', 'new'],
  ],
  ['of two events with the same time, the relay’s wins', [group('a', 'first')], [group('a', 'second')], ['second']],
  ['a group that the relay no longer has is dropped', [group('a', 'A'), group('b', 'B')], [group('b', 'B')], ['B']],
  ['cached groups stay if the relay returns none', [group('a', 'A')], [], ['A']],
])('mergeRelayGroups: %s', (_, local, shown, names) => {
  const merged = mergeRelayGroups(local, shown);
  expect(relayGroupsFromEvents(merged, relay).map(({ name }) => name)).toEqual(names);
});

test('unlistedGroupIds returns the account’s groups on a relay that the relay does not list', () => {
  const list = ['c', 'a', 'b', 'a'].map((id) => ({ id, relay: 'wss://Groups.example/' }));
  expect(unlistedGroupIds([...list, { id: 'd', relay: 'wss://other.example' }], relay, [{ id: 'b' }])).toEqual([
    'a',
    'c',
  ]);
});

test('foldGroupState combines the admins, members and roles of a group', () => {
  const state = foldGroupState(
    [
      event(39001, [
        ['d', 'g'],
        ['p', ann, 'admin', '', 'cook'],
        ['p', ann.toUpperCase(), 'admin'],
      ]),
      event(39001, [['d', 'g']], 0),
      event(39002, [
        ['p', ann],
        ['p', ben, 'Ben', 'moderator', ''],
      ]),
      event(39003, [
        ['role', 'admin', 'Does it all'],
        ['role', ''],
        ['role', 'cook'],
      ]),
    ],
    relay,
  );
  expect(state).toEqual({
    group: undefined,
    admins: [{ pubkey: ann, roles: ['admin', 'cook'] }],
    members: [ann, ben],
    memberRoles: new Map([[ben, 'moderator']]),
    roles: [
      { name: 'admin', description: 'Does it all' },
      { name: 'cook', description: '' },
    ],
  });
});

test('parseRelayMembers reads both tag formats', () => {
  const tags = [
    ['member', ann.toUpperCase(), 'Admin'],
    ['p', ann, '', 'owner'],
    ['p', ben, 'owner'],
    ['member', 'x', 'owner'],
  ];
  expect(parseRelayMembers(event(13534, tags))).toEqual(
    new Map([
      [ann, 'admin'],
      [ben, 'member'],
    ]),
  );
});

test('parseGroupPinRefs returns the pins that buildGroupPinTags wrote', () => {
  const [id, address] = ['c'.repeat(64), `30023:${ann}:a:b`];
  const tags = buildGroupPinTags('g', [address, id, 'x', id]);
  expect(tags).toEqual([
    ['h', 'g'],
    ['a', address],
    ['e', id],
  ]);
  expect(parseGroupPinRefs(event(39005, [...tags, ['e', address]]))).toEqual([address, id]);
  expect(parseGroupPinRefs(event(9, tags))).toEqual([]);
});

test('foldRelayInbox lists mentions by other users in the reader’s groups', () => {
  const to = (pubkey: string, groupId = 'g') => [
    ['h', groupId],
    ['p', pubkey],
  ];
  const [typo, gone] = ['c', 'd'].map((digit) => digit.repeat(64)) as [string, string];
  const events = [
    event(9, to(ann), 5, ben),
    { ...event(9, to(ann), 6, ben), id: typo },
    event(9, [...to(ann), ['edited', '9', typo]], 6, ben),
    { ...event(9, to(ann), 8, ben), id: gone },
    event(5, [['e', gone]], 9, ben),
    event(9, to(ann), 7, ann),
    event(9, to(ann), 7, 'muted'),
    event(9, to(ben), 7, 'eve'),
    event(9, to(ann, 'other'), 7, ben),
  ];
  const reader = { me: ann, groupIds: ['g'], mutedPubkeys: new Set(['muted']), lastReadSecs: () => 5 };
  const { items, unreadCount } = foldRelayInbox(events, reader);
  expect(items.map((item) => [item.event.created_at, item.unread])).toEqual([
    [6, true],
    [5, false],
  ]);
  expect(unreadCount).toBe(1);
});
