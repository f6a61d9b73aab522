import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { wireKeyForNip29Relay } from '#src/core/names/wire-scopes.ts';
import { markWireFocused } from '#src/core/wire/wire-focus.ts';
import { groupCandidate } from './group-candidates.ts';
import { foldGroupUnread } from './group-unread.ts';
import { saveGroupListCopy } from '#src/accounts/lists/groups/group-list-copy.ts';
import { groupMessagesKey } from '../messages/message-keys.ts';
import { prefetchLaunchedGroup } from './launch-group-prefetch.ts';
import { planFollowedGroups } from './plan-followed-groups.ts';

const personOf = (digit: string) => digit.repeat(64) as Pubkey;
const [me, ana, ben, blocked] = [personOf('a'), personOf('b'), personOf('c'), personOf('d')] as const;
const hex = (id: number) => id.toString(16).padStart(64, '0');
const relay = 'wss://relay.example' as RelayUrl;

const event = (id: number, pubkey: string, kind = 9, ...tags: string[][]): Rumor => ({
  id: hex(id),
  pubkey: pubkey as Pubkey,
  kind,
  content: '',
  created_at: 100 + id,
  tags: [['h', 'g'], ...tags],
});

const relayKey = personOf('e');
const adminList = (signer: Pubkey): Rumor => ({
  ...event(3, signer, 39_001),
  tags: [
    ['d', 'g'],
    ['p', ben, 'admin'],
  ],
});

test.each<[string, Rumor[], object | undefined]>([
  ['a message by another user', [event(1, ana)], { latest: 101, mention: false }],
  [
    'a mention of the reader below a newer message',
    [event(1, ana, 9, ['p', me]), event(2, ben)],
    { latest: 102, mention: true },
  ],
  ['a message that was read', [event(0, ana)], undefined],
  ['the reader’s own message', [event(1, me)], undefined],
  ['a message by a blocked user', [event(1, blocked)], undefined],
  ['a message deleted by its author', [event(1, ana), event(2, ana, 5, ['e', hex(1)])], undefined],
  ['a deletion by another member', [event(1, ana), event(2, ben, 5, ['e', hex(1)])], { latest: 101, mention: false }],
  ['a deletion by a moderator', [event(1, ana), event(2, ben, 9005, ['e', hex(1)])], undefined],
  ['a deletion by an admin', [event(1, ana), event(2, ben, 5, ['e', hex(1)]), adminList(relayKey)], undefined],
  [
    'a deletion by a member who signed the admin list themselves',
    [event(1, ana), event(2, ben, 5, ['e', hex(1)]), adminList(ben)],
    { latest: 101, mention: false },
  ],
  ['a reaction', [event(1, ana, 7)], undefined],
])('foldGroupUnread after %s', (_, events, expected) => {
  const reader = { me, groupIds: ['g'], mutedPubkeys: new Set([blocked]), lastReadSecs: () => 100 };
  const unread = foldGroupUnread(events, reader, { self: relayKey }).get('g');
  expect(unread).toEqual(expected);
});

test.each<[string, string[][], object]>([
  ['a mention in the conversation', [['p', me]], { mention: true, threadRoot: undefined }],
  [
    'a reply in a thread',
    [['e', hex(9), '', 'reply']],
    { mention: false, threadRoot: hex(9), threadReply: true, reply: true },
  ],
  [
    'a thread reply that is also shown in the conversation',
    [
      ['e', hex(9), '', 'reply'],
      ['broadcast', '1'],
    ],
    { threadRoot: undefined },
  ],
  ['an edited message', [['edited', '101', hex(9)]], { edited: true }],
])('groupCandidate describes %s', (_, tags, expected) => {
  const message = { ...event(1, ana, 9, ...tags), sig: '' } as NostrEvent;
  expect(groupCandidate(message, relay, me)).toMatchObject({ relayUrl: relay, groupId: 'g', ...expected });
  expect(groupCandidate({ ...message, pubkey: me }, relay, me)).toBeUndefined();
});

const server = { relay, isVelk: false, groupIds: ['g', 'h'] };
const onBack = vi.fn<() => void>();
beforeEach(() => onBack.mockClear());
const plan = (isUnread: boolean) => planFollowedGroups([server], { self: me, hasUnread: async () => isUnread, onBack });

test('a server with unread messages is followed only for mentions until the user opens it', async () => {
  expect(await plan(false)).toMatchObject([{ id: 'g' }, { id: 'h' }]);
  expect(await plan(true)).toMatchObject([{ onlyNaming: me }, { onlyNaming: me }]);
  expect(onBack).not.toHaveBeenCalled();

  markWireFocused(wireKeyForNip29Relay(relay));
  expect((await plan(true)).every(({ onlyNaming }) => !onlyNaming)).toBe(true);
  await plan(true);
  expect(onBack).toHaveBeenCalledTimes(1);
});

test('prefetchLaunchedGroup loads a launched group only from a server that the user has added', async () => {
  const queryClient = new QueryClient();
  const query = async () => [event(2, ana), event(1, ana)] as NostrEvent[];
  const sources = { queryClient, nostr: { relay: () => ({ query }) as never }, self: me };
  await prefetchLaunchedGroup(sources, '/s/relay.example/g?invite=x');
  // A link from another app mustn't tell a server who opens it.
  expect(queryClient.getQueryCache().getAll()).toEqual([]);
  await saveGroupListCopy(me, { event: event(9, me), groups: [], servers: [relay] });
  const key = groupMessagesKey(relay, 'g');
  queryClient.setQueryData(key, [event(1, ana)]);
  await prefetchLaunchedGroup(sources, '/s/relay.example/g?invite=x');
  expect(queryClient.getQueryData(key)).toMatchObject([{ id: hex(1) }, { id: hex(2) }]);
  await prefetchLaunchedGroup(sources, '/dm');
  expect(queryClient.getQueryCache().getAll()).toHaveLength(1);
});
