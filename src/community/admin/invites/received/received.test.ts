import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { nowMs, nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { invitesStoreTenant } from '#src/core/names/databases.ts';
import { relayWith } from '#src/core/relay/patient-relay.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { heldKeyState } from '#src/community/protocol/invites/channels-in-bundle.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { applyCommunityListAction } from '#src/community/sync/list/apply-list-action.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { EMPTY_LIST, holdsCommunity } from '#src/community/sync/list/live-entries.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import type { CommunityList, CommunityListAction } from '#src/community/sync/list/types.ts';
import { AdminDevice, userOf } from '../../admin-device.fixture.ts';
import { createChannel } from '../../channels/create-channel.ts';
import { setOverwrite } from '../../roles/edits/ranked-edits.ts';
import { presentBundle } from '../present-bundle.ts';
import { sendDirectInvite } from '../send-direct-invite.ts';
import { acceptDirectInvite } from './answer-direct-invite.ts';
import { countClosedInvites } from './closed-invites.ts';
import { foldDirectInvites, groupInviteInbox } from './direct-invites.ts';
import { catchUpVerdict } from './judge-catch-up.ts';
import { loadReceivedInvites, readInvitesCursor, type ReceivedInvite } from './received-invites.ts';
import {
  fetchDirectInvites,
  type InviteReader,
  keepDirectInvites,
  watchDirectInvites,
} from './watch-direct-invites.ts';

let device: AdminDevice;
const friend = newMember();
beforeEach(async () => {
  vi.stubGlobal('location', { origin: 'https://ostrel.example' });
  device = await AdminDevice.open();
  await device.found();
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await device.close();
});

const EVERYBODY = { isKnownSender: () => true, mutedSenders: new Set<string>() };
const fetch = (pool: InviteReader['pool'] = device.pool, user = userOf(friend)) => {
  // Otherwise, each request waits some seconds for others.
  const prompt = {
    query: pool.query.bind(pool),
    relay: (url: string) => relayWith(pool.relay(url), { turn: undefined }),
  };
  return fetchDirectInvites({ pool: prompt, user }, (wraps) => keepDirectInvites(user, wraps));
};

test('a received invite is stored once and encrypted, and its recipient can join the community', async () => {
  await sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey });
  await fetch();
  await fetch();
  const received = await loadReceivedInvites(friend.pubkey);
  expect(received).toMatchObject([{ sender: device.user.pubkey, bundle: { name: 'Harbour' } }]);
  const [row] = await getLocalDb().tenant(invitesStoreTenant(friend.pubkey)).query([{}]);
  expect(row!.content).not.toContain(bytesToHex(device.community.root));

  const [invite] = foldDirectInvites(received, EMPTY_LIST, EVERYBODY);
  const { pool, queryClient, relays, user } = device.access(userOf(friend));
  let list = EMPTY_LIST;
  const changeList = async (action: CommunityListAction) =>
    (list = await mutateCommunityList({ pool, queryClient, relays, user }, action));
  const access = { pool, queryClient, user, changeList, fallbackRelays: [] };
  await acceptDirectInvite(access, invite!, undefined);
  expect(holdsCommunity(list, device.community.idHex)).toBe(true);
  expect(foldDirectInvites(received, list, EVERYBODY)).toEqual([]);
});

test('the cursor of received invites does not advance while a relay is silent', async () => {
  await sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey });
  const { pool } = device;
  const silent = {
    req: () => {
      throw new Error('silent');
    },
  } as unknown as RelayClient;
  await fetch({
    query: (...request) => pool.query(...request),
    relay: (url) => (url === DEFAULT_COMMUNITY_RELAYS.at(-1) ? silent : pool.relay(url)),
  });
  expect(await loadReceivedInvites(friend.pubkey)).toHaveLength(1);
  expect(await readInvitesCursor(friend.pubkey)).toBe(0);
  await fetch();
  expect(await readInvitesCursor(friend.pubkey)).toBeGreaterThan(0);
});

test('a received invite is counted, and decrypted only if the user allows it', async () => {
  await sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey });
  const user = userOf(friend);
  const decrypt = vi.spyOn(user.signer.nip44!, 'decrypt');
  let release = watchDirectInvites({ pool: device.pool, user }, false);
  await expect.poll(countClosedInvites).toBe(1);
  release();
  expect(decrypt).not.toHaveBeenCalled();
  release = watchDirectInvites({ pool: device.pool, user }, true);
  await expect.poll(() => loadReceivedInvites(friend.pubkey)).toHaveLength(1);
  release();
  // Invites that were already decrypted don't wait, whatever the user decides later.
  release = watchDirectInvites({ pool: device.pool, user }, false);
  await fetch();
  expect(countClosedInvites()).toBe(0);
  release();
});

test('an invite on the default relays is also fetched if the recipient has an inbox relay', async () => {
  await sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey });
  const list = { kind: 10_050, content: '', tags: [['relay', 'wss://inbox.example']], created_at: nowSeconds() };
  const signed = await userOf(friend).signer.signEvent(list);
  const [, inbox] = device.relays;
  await fetch({
    query: async () => [signed],
    relay: (url) => device.pool.relay(url === 'wss://inbox.example' ? inbox.url : url),
  });
  expect(await loadReceivedInvites(friend.pubkey)).toHaveLength(1);
});

test('an invite is fetched again if the signer was unavailable, and an unreadable one is skipped', async () => {
  const { signer, ...user } = userOf(friend);
  const [relay] = device.relays;
  const tags = [
    ['p', friend.pubkey],
    ['k', '3313'],
  ];
  const foreign = { kind: 1059, content: 'of another kind', tags, created_at: nowSeconds() };
  relay.add(await userOf(newMember()).signer.signEvent(foreign));
  await sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey });
  const decrypt = () => Promise.reject(new Error('timed out'));
  const away = { ...user, signer: { nip44: { ...signer.nip44, decrypt } } as unknown as Signer };
  await fetch(device.pool, away);
  expect([await loadReceivedInvites(friend.pubkey), await readInvitesCursor(friend.pubkey)]).toEqual([[], 0]);
  await fetch();
  expect(await loadReceivedInvites(friend.pubkey)).toHaveLength(1);
});

test('120 empty wraps do not hide an invite, and are decrypted only once', async () => {
  await sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey });
  const tags = [
    ['p', friend.pubkey],
    ['k', '3313'],
  ];
  const junk = (_: unknown, second: number) =>
    finalizeEvent({ kind: 1059, content: 'empty', tags, created_at: nowSeconds() + second }, generateSecretKey());
  for (const event of Array.from({ length: 120 }, junk)) device.relays[0].add(event);
  device.relays[0].script({ maxEvents: 50 });
  await fetch();
  expect(await loadReceivedInvites(friend.pubkey)).toHaveLength(1);
  const user = userOf(friend);
  const decrypt = vi.spyOn(user.signer.nip44!, 'decrypt');
  await fetch(device.pool, user);
  expect(decrypt).not.toHaveBeenCalled();
});

test('a stored invite is decrypted once, and only its id is kept after it expires', async () => {
  onTestFinished(() => {
    vi.useRealTimers();
    resetClockOffset();
  });
  const sealed = vi.spyOn(crypto.subtle, 'decrypt');
  await sendDirectInvite(device.access(), { recipientPubkey: friend.pubkey, expiresAtMs: nowMs() + 60_000 });
  await fetch();
  for (const _ of [1, 2]) expect(await loadReceivedInvites(friend.pubkey)).toHaveLength(1);
  expect(sealed).toHaveBeenCalledTimes(1);

  vi.useFakeTimers({ toFake: ['Date'], now: nowMs() + 61_000 });
  setClockOffset(0);
  expect(await loadReceivedInvites(friend.pubkey)).toEqual([]);
  expect(await getLocalDb().tenant(invitesStoreTenant(friend.pubkey)).query([{}])).toMatchObject([{ content: '' }]);
});

const community = 'c'.repeat(64);
const bundleOf = (change: Partial<InviteBundle> = {}): InviteBundle => ({
  community_id: community,
  owner: 'a'.repeat(64),
  owner_salt: 'b'.repeat(64),
  community_root: 'd'.repeat(64),
  root_epoch: 0,
  channels: [],
  relays: [],
  name: 'Harbour',
  ...change,
});
const inviteOf = (wrapId: string, sender: string, receivedAt: number, change?: Partial<InviteBundle>) =>
  ({ wrapId, sender: sender as Pubkey, receivedAt, bundle: bundleOf(change) }) satisfies ReceivedInvite;
const { owner, owner_salt, community_root } = bundleOf();
const material = {
  community_id: community,
  owner,
  owner_salt,
  community_root,
  root_epoch: 0,
  relays: [],
  name: 'Harbour',
};
const held = { community_id: community, current: { ...material, channels: [] }, added_at: 5_000 };
const newKey = { channels: [{ id: 'e'.repeat(64), key: 'f'.repeat(64), epoch: 1, name: 'crew' }] };

test.each<[string, ReceivedInvite[], CommunityList, string[]]>([
  ['the newer of two', [inviteOf('1', 'ana', 10), inviteOf('2', 'bo', 11)], EMPTY_LIST, ['2']],
  [
    'no invite from before the last refusal',
    [inviteOf('1', 'ana', 10)],
    { entries: [], tombstones: [{ community_id: community, removed_at: 10_000 }] },
    [],
  ],
  [
    'an invite from after the last refusal',
    [inviteOf('1', 'ana', 11)],
    { entries: [], tombstones: [{ community_id: community, removed_at: 10_000 }] },
    ['1'],
  ],
  [
    'new channel keys from each sender for a member',
    [inviteOf('1', 'ana', 10), inviteOf('2', 'ana', 11, newKey), inviteOf('3', 'bo', 12, newKey)],
    { entries: [held], tombstones: [] },
    ['3', '2'],
  ],
  [
    'an invite with the new root for an excluded member',
    [inviteOf('1', 'ana', 10), inviteOf('2', 'ana', 9, { root_epoch: 1 })],
    { entries: [{ ...held, excluded_at_epoch: 1 }], tombstones: [] },
    ['2'],
  ],
  [
    'no such invite that the excluded member has refused',
    [inviteOf('1', 'ana', 10, { root_epoch: 1 })],
    applyCommunityListAction(
      { entries: [{ ...held, excluded_at_epoch: 1 }], tombstones: [] },
      { type: 'remove', communityId: community, removedAt: 10_000, unlessJoined: true },
    ),
    [],
  ],
])('foldDirectInvites returns %s', (_name, received, list, shown) => {
  expect(foldDirectInvites(received, list, EVERYBODY).map(({ wrapId }) => wrapId)).toEqual(shown);
});

test('foldDirectInvites prefers invites by friends, separates strangers and drops muted senders', () => {
  const invites = ['friend', 'stranger', 'muted'].map((sender, at) => inviteOf(sender, sender, 10 + at));
  const senders = {
    isKnownSender: (pubkey: Pubkey) => (pubkey as string) === 'friend',
    mutedSenders: new Set(['muted']),
  };
  const shown = (received: readonly ReceivedInvite[]) => {
    const folded = foldDirectInvites(received, EMPTY_LIST, senders);
    const { items, requests, unreadCount } = groupInviteInbox(folded, { lastReadSecs: 9, showCatchUp: () => false });
    return [...[items, requests].map((group) => group.map(({ invite }) => invite.sender)), unreadCount];
  };
  expect(shown(invites)).toEqual([['friend'], [], 1]);
  expect(shown(invites.toReversed())).toEqual([['friend'], [], 1]);
  expect(shown(invites.slice(1))).toEqual([[], ['stranger'], 0]);
});

test('catchUpVerdict adopts channel keys only from an authorised sender for an entitled member', async () => {
  const stranger = newMember();
  const { channelIdHex } = await createChannel(device.access(), { name: 'council', isPrivate: true });
  const before = await device.state();
  const target = { kind: 'member', id: friend.pubkey } as const;
  await setOverwrite(device.access(), { scope: channelIdHex, target, allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n });
  const state = await device.state();
  const { privateChannels } = device.community;
  const bundle = presentBundle(device.access(), state, { channels: privateChannels });
  const current = { ...joinMaterialFromCommunity(device.community), channels: [] };
  const keys = heldKeyState({ current });
  // There is another private channel, which the friend may not see.
  const channel = bundle.channels.find(({ id }) => id === channelIdHex);
  const change = (fields: Partial<typeof channel>) => ({ ...bundle, channels: [{ ...channel!, ...fields }] });
  const judge = (sender: Pubkey, offered = bundle, folded = state) =>
    catchUpVerdict(folded, friend.pubkey, sender, offered, keys).verdict;
  const owner = device.user.pubkey;
  expect(judge(owner)).toBe('adopt');
  expect(judge(owner, bundle, before)).toBe('not-entitled');
  expect(judge(stranger.pubkey)).toBe('sender-unauthorized');
  expect(judge(owner, change({ key: '1'.repeat(64) }))).toBe('key-mismatch');
  expect(judge(owner, change({ epoch: 1_025 }))).toBe('implausible-epoch');
  expect(judge(friend.pubkey, change({ epoch: channel!.epoch + 1 }))).toBe('unverified');
  expect(judge(owner, { ...bundle, community_root: '1'.repeat(64) })).toBe('nothing-new');
});
