import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { QueryClient } from '@tanstack/react-query';
import { finalizeEvent } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { dismissToast, presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { buildInviteRevocationEvent } from '#src/community/protocol/invites/bundle-events.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from '#src/community/sync/list/list-access.ts';
import { parseHex32, randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveControlSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { writeDissolvedAt } from '#src/community/sync/control/dissolution.ts';
import { sendDissolveMarker } from '#src/community/sync/control/dissolve-community.ts';
import { applyCommunityListAction } from '#src/community/sync/list/apply-list-action.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { liveCommunityEntries } from '#src/community/sync/list/live-entries.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import { addPendingJoin, getPendingJoin } from '#src/community/sync/list/pending-joins.ts';
import type { CommunityList } from '#src/community/sync/list/types.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { InvitedCommunity } from '../invited-community.fixture.ts';
import { cachedInviteBundle } from './bundle-heads.ts';
import { entryFromInviteBundle, inviteRefOf } from './invite-entry.ts';
import { InviteNotFoundError, InviteRelaysSilentError, isTerminalJoinError } from './join-errors.ts';
import { joinFromInvite, type JoinAccess } from './join-from-invite.ts';
import { openInvite, type SecondHopResult } from './open-invite.ts';
import { readInviteEntries } from './pre-join-checks.ts';
import { previewInvite } from './preview-invite.ts';
import { isRelayUsable, relayUsabilityProblem } from './relay-usability.ts';
import { retryPendingJoins, settleJoin } from './settle-join.ts';
import { takeNewerKeys } from './take-newer-keys.ts';
import { joinOrBegin } from './use-create-and-join.ts';

const newcomer = newMember();
const user = { ...newcomer, method: 'nsec' as const, signer: new SecretKeySigner(newcomer.sk) };

let relays: [TestRelay, TestRelay];
let town: InvitedCommunity;
let pool: RoutedRelayPool;
let access: JoinAccess;
let list: CommunityList | undefined;
let toasts: Toast[];
let stopToasts: () => void;

const timeout = AbortSignal.timeout.bind(AbortSignal);
beforeEach(async () => {
  // Shortens the time-outs.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 4));
  await wipeLocalDatabases();
  relays = [await startTestRelay(), await startTestRelay()];
  const urls = relays.map(({ url }) => url);
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  const queryClient = new QueryClient();
  list = undefined;
  const changeList: JoinAccess['changeList'] = async (action) =>
    (list = await mutateCommunityList({ pool, user, queryClient, relays: normalizeRelayList(urls) }, action));
  access = { pool, user, queryClient, fallbackRelays: urls, changeList };
  town = new InvitedCommunity(urls);
  relays[0].add(await town.newChannel('general'), await town.voucher(), await town.bundleEvent());
  toasts = [];
  stopToasts = presentToasts({ show: (toast) => toasts.push(toast), dismiss: () => {} });
});
afterEach(async () => {
  stopToasts();
  for (const { id } of toasts) dismissToast(id);
  vi.restoreAllMocks();
  await runExitResets();
  clearFoldCache();
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

/** Dates everything written from now on this much later. */
const at = (ms: number) => vi.useFakeTimers({ toFake: ['Date'], now: nowMs() + ms });

/** The joins in the guestbook. */
const guestbook = () => {
  const key = currentGuestbookStreamKey(town.community);
  return relays[1].events.filter(({ pubkey }) => pubkey === key.pk).map((wrap) => openStreamRumor(wrap, key));
};
const invite = (index: 0 | 1 = 0) => town.invite([relays[index].url]);

test('joinFromInvite adds the community to the account’s list, and publishes a join', async () => {
  const result = await joinFromInvite(access, { invite: invite(), expectedCommunityId: town.community.idHex });
  expect(result).toEqual({ communityId: town.community.idHex, name: 'Harbour' });
  const [entry] = liveCommunityEntries(list!);
  expect(entry).toMatchObject({ community_id: result.communityId, invite_ref: inviteRefOf(invite()) });
  expect(relays[1].events.some(({ kind }) => kind === COMMUNITY_LIST_FRAGMENT_KIND)).toBe(true);
  await vi.waitFor(() => expect(guestbook()).toHaveLength(1));
  expect(guestbook()[0]).toMatchObject({ author: newcomer.pubkey, content: 'join', ms: entry?.added_at });
  expect(guestbook()[0]?.tags).toContainEqual(['invite', town.owner.pubkey, 'Quay']);
});

test('a user can join again after leaving on a device with a faster clock', async () => {
  await joinFromInvite(access, { invite: invite() });
  const { idHex: communityId } = town.community;
  await access.changeList({ type: 'remove', communityId, removedAt: nowMs() + 3_600_000 });
  expect(liveCommunityEntries(list!)).toEqual([]);
  await joinFromInvite(access, { invite: invite() });
  expect(liveCommunityEntries(list!)).toHaveLength(1);
});

const FORGED = 'e1'.repeat(32);

test.each([
  ['a later root', { root_epoch: 7, community_root: FORGED }],
  ['a newer key of a private channel', { channels: [{ id: 'ab'.repeat(32), key: FORGED, epoch: 9, name: '' }] }],
])('an invite link does not give a member %s', async (_, change) => {
  const { community } = town;
  const room = { id: parseHex32('ab'.repeat(32)), key: randomKey32(), epoch: 1n, name: 'staff', priors: [] };
  const current = joinMaterialFromCommunity({ ...community, privateChannels: [room] }, { relays: community.relays });
  list = { entries: [{ community_id: community.idHex, seed: current, current, added_at: 1_000 }], tombstones: [] };
  const changeList: JoinAccess['changeList'] = async (action) => (list = applyCommunityListAction(list!, action));
  at(5_000);
  const { pk: controlPk } = deriveControlSignerKey(community.controlRoot!, community.id, 7n);
  const trap = { ...community, root: parseHex32(FORGED), rootEpoch: 7n, controlPk };
  const control = 'root_epoch' in change && { control_pk: controlPk };
  relays[0].add(await town.bundleEvent({ ...change, ...control }), await town.newChannel('trap', trap));
  vi.useRealTimers();
  const joining = joinFromInvite({ ...access, changeList }, { invite: invite(), isTrusted: true });
  expect(await joining).toMatchObject({ name: 'Harbour' });
  const [entry] = liveCommunityEntries(list);
  expect(entry?.current).toMatchObject({ community_root: current.community_root, channels: current.channels });
  // The joins that others can read.
  await vi.waitFor(() => expect(guestbook()).toHaveLength(1));
});

/** Contains the real owner's entries, but can be read by the person who created it. */
async function copyTown(epoch = 0): Promise<Community> {
  const root = randomKey32();
  const { pk: controlPk } = deriveControlSignerKey(town.community.controlRoot!, town.community.id, epoch);
  const copy = { ...town.community, root, rootEpoch: BigInt(epoch), controlPk, heldRoots: [] };
  const change = { community_root: bytesToHex(root), root_epoch: epoch, control_pk: controlPk };
  relays[0].add(await town.newChannel('general', copy), await town.voucher(town.community, copy));
  relays[0].add(await town.bundleEvent(change));
  return copy;
}

test('a link to a copy of the community is rejected unless the user trusts the link', async () => {
  at(5_000);
  await copyTown();
  vi.useRealTimers();
  await expect(joinFromInvite(access, { invite: invite() })).rejects.toThrow('Nobody who runs this community');
  expect(list).toBeUndefined();
  await joinFromInvite(access, { invite: invite(), isTrusted: true });
  expect(liveCommunityEntries(list!)).toHaveLength(1);
});

test('takeNewerKeys ignores keys that the staff have not signed', async () => {
  at(5_000);
  const copy = await copyTown(1);
  vi.useRealTimers();
  const take = () => takeNewerKeys(access, town.community, inviteRefOf(invite()));
  expect([await take(), list]).toEqual([false, undefined]);
  relays[0].add(await town.voucher(copy));
  expect(await take()).toBe(true);
});

const replaceBundle = async (change: Partial<InviteBundle>) => {
  relays[0].clear();
  relays[0].add(await town.newChannel('general'), await town.voucher(), await town.bundleEvent(change));
};
const forge = (change: Partial<NostrEvent>) => {
  const genuine = relays[0].events.find(({ kind }) => kind === INVITE_BUNDLE_KIND)!;
  relays[0].clear();
  relays[0].add({ ...genuine, ...change });
};

test.each<[string, () => unknown, string, boolean]>([
  [
    'no relay answers',
    () => relays.forEach((relay) => relay.script({ silent: true })),
    "Couldn't find that invite",
    false,
  ],
  ['the link is not on its relays', () => relays[0].clear(), "Couldn't find that invite", false],
  ['a relay returns a forged bundle', () => forge({ content: 'x' }), "Couldn't find that invite", false],
  [
    'another key has signed the bundle',
    () => forge(finalizeEvent({ kind: INVITE_BUNDLE_KIND, content: '', tags: [], created_at: 1 }, newcomer.sk)),
    "Couldn't find that invite",
    false,
  ],
  ['the link has expired', () => replaceBundle({ expires_at: 5 }), 'has expired', true],
  [
    'the link was revoked',
    async () => relays[1].add(await buildInviteRevocationEvent(town.link.sk, nowSeconds() + 1)),
    'revoked',
    true,
  ],
  ['the bundle contains no keys', () => replaceBundle({ community_root: 'x' }), 'no keys', true],
  ['the community has no relays', () => replaceBundle({ relays: [] }), 'lists no relays', true],
  [
    'the community is dissolved',
    async () => relays[1].add(await sendDissolveMarker(town.community.idHex, town.owner.pubkey, town.ownerSigner)),
    'was dissolved',
    true,
  ],
  ['the user is banned', async () => relays[1].add(await town.banList(newcomer.pubkey)), "You're banned", true],
  [
    'no relay returns the list of bans',
    async () => {
      relays[0].clear();
      relays[0].add(await town.bundleEvent());
    },
    "Couldn't verify your access",
    false,
  ],
])('joinFromInvite rejects if %s', async (_, change, message, isTerminal) => {
  at(5_000); // Makes the changes newer than the existing entries.
  await change();
  const error: unknown = await joinFromInvite(access, { invite: invite() }).catch((reason: unknown) => reason);
  vi.useRealTimers();
  expect(error).toMatchObject({ message: expect.stringContaining(message) });
  expect(isTerminalJoinError(error)).toBe(isTerminal);
  expect(list).toBeUndefined();
  expect(guestbook()).toEqual([]);
});

test('joinOrBegin rejects for a banned user, and works once the ban has ended', async () => {
  const { idHex: communityId } = town.community;
  const left = { community_id: communityId, removed_at: nowMs(), removed_by: 'ban' } as const;
  access.queryClient.setQueryData(communityListKey(newcomer.pubkey), { list: { entries: [], tombstones: [left] } });
  const join = () => joinOrBegin(access, { invite: invite(), bundle: town.bundle });
  relays[1].add(await town.banList(newcomer.pubkey));
  await expect(join()).rejects.toThrow("You're banned");
  expect(getPendingJoin(newcomer.pubkey, communityId)).toBeUndefined();
  relays[1].clear();
  expect(await join()).toEqual({ communityId, name: 'Harbour' });
});

test('accepting an invite reads the community’s entries only once', async () => {
  const { controlPk = '', idHex } = town.community;
  await joinOrBegin(access, { invite: invite(), bundle: town.bundle });
  await vi.waitFor(() => expect(getPendingJoin(newcomer.pubkey, idHex)).toBeUndefined());
  expect(liveCommunityEntries(list!)).toHaveLength(1);
  const asked = relays[0].received.map((frame) => JSON.stringify(frame)).filter((frame) => frame.includes(controlPk));
  // Counts the first page of each read, not the following ones.
  expect(asked.filter((frame) => !frame.includes('until'))).toHaveLength(1);
});

test('a link to a dissolved community is reported as such, even if the link is also revoked', async () => {
  const { idHex } = town.community;
  await writeDissolvedAt(idHex, 5);
  relays[0].add(await buildInviteRevocationEvent(town.link.sk, nowSeconds() + 1));
  await expect(joinFromInvite(access, { invite: invite(), expectedCommunityId: idHex })).rejects.toThrow('dissolved');
});

test('joinFromInvite rejects a link to another community than the expected one', async () => {
  const joining = joinFromInvite(access, { invite: invite(), expectedCommunityId: 'f'.repeat(64) });
  await expect(joining).rejects.toThrow('belongs to another community');
});

test('a link that its creator has redirected does not add the user to another community', async () => {
  const { community } = town;
  const trap = new InvitedCommunity(relays.map(({ url }) => url));
  await addPendingJoin(newcomer.pubkey, entryFromInviteBundle(town.bundle, { inviteRef: inviteRefOf(invite()) }));
  at(5_000);
  relays[0].add(await trap.newChannel('general'), await town.bundleEvent({ ...trap.bundle, root_epoch: 7 }));
  vi.useRealTimers();
  await settleJoin(access, { invite: invite(), communityId: community.idHex, name: 'Harbour' });
  await expect(takeNewerKeys(access, community, inviteRefOf(invite()))).rejects.toThrow('belongs to another community');
  expect(list).toBeUndefined();
});

test('a ban applies even if the relay returns only a few entries per request', async () => {
  relays[0].clear();
  relays[0].add(await town.bundleEvent());
  const entries = [
    () => town.banList(newcomer.pubkey),
    ...['a', 'b', 'c', 'd'].map((name) => () => town.newChannel(name)),
  ];
  for (const write of entries) {
    relays[0].add(await write());
    at(5_000);
  }
  vi.useRealTimers();
  relays[0].script({ maxEvents: 2 });
  await expect(joinFromInvite(access, { invite: invite() })).rejects.toThrow("You're banned");
});

test('readInviteEntries finds a ban without a long wait for a silent relay', { timeout: 9_000 }, async () => {
  relays[1].script({ silent: true });
  vi.restoreAllMocks();
  const isBanned = async () => (await readInviteEntries(pool, town.community)).state.banned.has(newcomer.pubkey);
  expect(await isBanned()).toBe(false);
  relays[0].add(await town.banList(newcomer.pubkey));
  expect(await isBanned()).toBe(true);
});

test('openInvite returns shortly after the first relay answers, despite a silent one', async () => {
  relays[1].script({ silent: true });
  // The silent relay never times out, so waiting for it would block forever.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => new AbortController().signal);
  const bundle = await openInvite(pool, town.invite(relays.map(({ url }) => url)), []);
  expect(bundle.name).toBe('Harbour');
});

test('openInvite asks the fallback relays if the link’s own relays are gone', async () => {
  relays[1].add(...relays[0].events);
  const link = town.invite([relays[0].url]);
  relays[0].script({ down: true });
  expect((await openInvite(pool, link, [relays[1].url])).name).toBe('Harbour');
});

test('a newer bundle on the community’s relays replaces the one from the link’s relay', async () => {
  at(5_000);
  relays[1].add(await town.bundleEvent({ name: 'New Harbour' }));
  vi.useRealTimers();
  const later = new Promise<SecondHopResult>((onSecondHop) => {
    void openInvite(pool, invite(), [], { onSecondHop }).then(({ name }) => expect(name).toBe('Harbour'));
  });
  expect(await later).toMatchObject({ bundle: { name: 'New Harbour' } });
  expect(await cachedInviteBundle(invite())).toMatchObject({ name: 'New Harbour' });
  // A bundle that this device has seen isn't replaced by an older one from a relay.
  relays[1].clear();
  expect((await openInvite(pool, invite(), [])).name).toBe('New Harbour');
});

test('a link once seen as revoked stays revoked, even if a relay lacks the revocation', async () => {
  const missed = await town.bundleEvent();
  relays[0].add(await buildInviteRevocationEvent(town.link.sk, missed.created_at + 5));
  await expect(openInvite(pool, invite(), [])).rejects.toThrow('revoked');
  relays[0].clear();
  relays[0].add(missed);
  await expect(openInvite(pool, invite(), [])).rejects.toThrow('revoked');
});

test('an accepted join that fails is retried until it succeeds', async () => {
  const { idHex } = town.community;
  const entry = { ...entryFromInviteBundle(town.bundle, { inviteRef: inviteRefOf(invite()) }), added_at: 1_234_567 };
  await addPendingJoin(newcomer.pubkey, entry);
  relays[0].script({ down: true });
  await settleJoin(access, { invite: invite(), communityId: idHex, name: 'Harbour' });
  expect(toasts.map(({ title }) => title)).toEqual(["Couldn't finish joining Harbour"]);
  expect(getPendingJoin(newcomer.pubkey, idHex)).toBeDefined();

  relays[0].script();
  await vi.waitFor(async () => {
    await retryPendingJoins(access, () => true);
    await vi.waitFor(() => expect(getPendingJoin(newcomer.pubkey, idHex)).toBeUndefined());
  });
  expect(liveCommunityEntries(list!).map(({ added_at }) => added_at)).toEqual([1_234_567]);
  expect(toasts).toHaveLength(1);
});

test('an accepted join stays pending while the signer refuses to save the list', async () => {
  const { idHex } = town.community;
  await addPendingJoin(newcomer.pubkey, entryFromInviteBundle(town.bundle));
  const refusing = { ...access, changeList: () => Promise.reject(new Error('User rejected')) };
  for (let visit = 0; visit < 30; visit++) {
    await settleJoin(refusing, { invite: invite(), communityId: idHex, name: 'Harbour', isQuiet: true });
  }
  expect(getPendingJoin(newcomer.pubkey, idHex)).toBeDefined();
  expect(toasts).toEqual([]);
});

test('an accepted join is dropped with a message if the user is banned', async () => {
  relays[1].add(await town.banList(newcomer.pubkey));
  const { idHex } = town.community;
  await addPendingJoin(newcomer.pubkey, entryFromInviteBundle(town.bundle));
  await settleJoin(access, { invite: invite(), communityId: idHex, name: 'Harbour', isQuiet: true });
  expect(toasts).toMatchObject([{ title: "You're banned", variant: 'destructive' }]);
  expect(getPendingJoin(newcomer.pubkey, idHex)).toBeUndefined();
  expect(list).toBeUndefined();
});

test.each<[string, string, boolean]>([
  ['wss://relay.example', 'https:', true],
  ['WSS://relay.example', 'https:', true],
  ['ws://relay.example', 'https:', false],
  ['ws://relay.example', 'http:', true],
  ['ws://relay.example', '', true],
  ['ws://localhost:5171', 'https:', true],
  ['ws://a.localhost', 'https:', true],
  ['ws://[::1]:5171', 'https:', true],
  ['ws://localhost.example', 'https:', false],
  ['https://relay.example', 'http:', false],
])('isRelayUsable(%s) on a page with the protocol "%s" returns %s', (url, protocol, isUsable) => {
  expect(isRelayUsable(url, protocol)).toBe(isUsable);
  expect(relayUsabilityProblem([url], protocol)?.includes(url)).toBe(isUsable ? undefined : true);
});

test('previewInvite sends no login and contacts no local relay until the user trusts the link', async () => {
  const stranger = 'wss://stranger.example';
  const account = { pubkey: newcomer.pubkey, signer: user.signer, isLocalKey: true };
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const openSocket = (url: string) => new WebSocket(url.startsWith(stranger) ? relays[0].url : url);
  const visitor = new RoutedRelayPool({ relaySets, account }, openSocket as OpenSocket);
  const preview = (url: string, isTrusted: boolean) =>
    previewInvite({ pool: visitor, fallbackRelays: [] }, town.invite([url]), { isTrusted });
  const logins = () => relays.flatMap(({ received }) => received).filter(([type]) => type === 'AUTH');

  await replaceBundle({ relays: [relays[1].url] });
  relays[0].script({ login: 'streams' });
  expect(await preview(stranger, false)).toMatchObject({ name: 'Harbour' });
  // The relay is in the user's local network, and only the link names it.
  expect(relays[1].received).toEqual([]);
  expect(logins()).toEqual([]);

  await runExitResets();
  await wipeLocalDatabases();
  await expect(preview(relays[0].url, false)).rejects.toThrow(InviteNotFoundError);
  expect(await preview(relays[0].url, true)).toMatchObject({ name: 'Harbour' });
  expect(relays[1].received).not.toEqual([]);

  await runExitResets();
  await wipeLocalDatabases();
  // The link is fine, so trusting it wouldn't help.
  await relays[0].close();
  await expect(preview(`${stranger}/again`, false)).rejects.toThrow(InviteRelaysSilentError);
  await visitor.close();
});

test('readInviteEntries starts its time-out only after a relay’s rate limit has passed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let takeTurn = () => {};
  const turn = new Promise<void>((resolve) => (takeTurn = resolve));
  const relay = (url: string) => {
    const queryStrict: RelayClient['queryStrict'] = (...request) =>
      turn.then(() => pool.relay(url).queryStrict(...request));
    return { queryStrict } as RelayClient;
  };
  const reading = readInviteEntries({ relay }, town.community);
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  takeTurn();
  expect((await reading).editions).not.toEqual([]);
});
