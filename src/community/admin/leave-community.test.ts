import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs } from '#src/core/clock.ts';
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { ChannelFixture, type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { readDeviceCopy } from '#src/community/sync/list/device-copy.ts';
import { fetchCommunityListFragments } from '#src/community/sync/list/fetch-fragments.ts';
import { liveCommunityEntries, removedCommunityIds } from '#src/community/sync/list/live-entries.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import { addPendingJoin, getPendingJoin } from '#src/community/sync/list/pending-joins.ts';
import type { CommunityListAction } from '#src/community/sync/list/types.ts';
import { outboxEntriesOf, putOutboxEntry } from '#src/community/sync/outbox/channel-outbox.ts';
import { queryChannelPage } from '#src/community/sync/store/channel-queries.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { InvitedCommunity } from './invited-community.fixture.ts';
import { entryFromInviteBundle } from './join/invite-entry.ts';
import { leaveCommunity, type LeaveAccess } from './leave-community.ts';

let member: FixtureMember;
let signer: SecretKeySigner;
let relay: TestRelay;
let town: InvitedCommunity;
let pool: RoutedRelayPool;
let access: LeaveAccess;
const railKeys: string[] = [];

beforeEach(async () => {
  // A new member for each test, because requests of the previous test may still be in flight.
  member = newMember();
  signer = new SecretKeySigner(member.sk);
  await wipeLocalDatabases();
  relay = await startTestRelay();
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  // All addresses lead to this relay.
  pool = new RoutedRelayPool({ relaySets }, (() => new WebSocket(relay.url)) as OpenSocket);
  const queryClient = new QueryClient();
  const user = { ...member, method: 'nsec' as const, signer };
  const changeList = (action: CommunityListAction) =>
    mutateCommunityList({ pool, user, queryClient, relays: normalizeRelayList([relay.url]) }, action);
  access = { pool, user, queryClient, changeList, removeFromRail: (key) => void railKeys.push(key) };
  town = new InvitedCommunity([relay.url]);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await runExitResets();
  clearFoldCache();
  await pool.close();
  await relay.close();
});

/** The entries that other members read. */
const guestbook = () => {
  const key = currentGuestbookStreamKey(town.community);
  const wraps = [...relay.events].filter(({ pubkey }) => pubkey === key.pk);
  return wraps.map((wrap) => openStreamRumor(wrap, key)).map(({ author, content }) => [author, content]);
};
const join = async (addedAt = nowMs()) => {
  const entry = { ...entryFromInviteBundle(town.bundle), added_at: addedAt };
  await access.changeList({ type: 'add', entry });
  return entry;
};
const joinedHere = async () => liveCommunityEntries((await readDeviceCopy(member.pubkey))!.list).length;

test.each([
  ['', 0],
  [' that a device with a faster clock has joined', 3_600_000],
])('a community%s is left on all devices, and the leave is published', async (_, aheadMs) => {
  const { added_at: joinedAt } = await join(nowMs() + aheadMs);
  await leaveCommunity(access, town.community, joinedAt);
  expect(await joinedHere()).toBe(0);
  expect(railKeys).toContain(`t2:${town.community.idHex}`);
  await vi.waitFor(() => expect(guestbook()).toEqual([[member.pubkey, 'leave']]));
  await vi.waitFor(async () => {
    const { set } = await fetchCommunityListFragments(pool, access.user, normalizeRelayList([relay.url]));
    expect(removedCommunityIds(set!.list)).toEqual([town.community.idHex]);
  });
});

test('leaving a community works offline, and the leave is published later', async () => {
  const { added_at: joinedAt } = await join();
  relay.script({ down: true });
  await leaveCommunity(access, town.community, joinedAt);
  expect(await joinedHere()).toBe(0);
  expect((await listOutbox()).map(({ event }) => event.pubkey)).toEqual([currentGuestbookStreamKey(town.community).pk]);
});

test('leaving does not wait for a silent signer, and removes a pending join', async () => {
  await addPendingJoin(member.pubkey, entryFromInviteBundle(town.bundle));
  vi.spyOn(signer, 'signEvent').mockReturnValue(new Promise(() => {}));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const leaving = leaveCommunity(access, town.community);
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  await leaving;
  expect(getPendingJoin(member.pubkey, town.community.idHex)).toBeUndefined();
});

test('leaving drops the community’s unsent messages, but keeps its unsent deletions', async () => {
  await join();
  const { idHex: communityIdHex, relays } = town.community;
  const channel = new ChannelFixture();
  const [sent, unsent] = [await channel.row('sent'), await channel.row('unsent')];
  await ingestChannelMessages(communityIdHex, [sent, unsent], { local: true });
  const entry = {
    viewer: member.pubkey,
    communityIdHex,
    channelIdHex: channel.idHex,
    relays,
    content: '',
    tags: [],
  };
  const sending = { ...entry, ms: 5_000, createdAt: 5, epoch: '0', state: 'failed' as const };
  const [deletion, elsewhere] = ['a2', 'a3'] as EventId[];
  putOutboxEntry({ ...sending, rumorId: unsent.rumorId, kind: 9 }, false);
  putOutboxEntry({ ...sending, rumorId: deletion!, kind: 5 }, false);
  putOutboxEntry({ ...sending, rumorId: elsewhere!, kind: 9, communityIdHex: 'c0' as CommunityId }, false);
  await leaveCommunity(access, town.community);
  expect(outboxEntriesOf(member.pubkey).map(({ rumorId }) => rumorId)).toEqual([deletion, elsewhere]);
  // A user who rejoins sees the same messages as everyone else.
  const rows = await queryChannelPage(communityIdHex, channel.idHex, { limit: 9 });
  expect(rows.map(({ content }) => content)).toEqual(['sent']);
});
