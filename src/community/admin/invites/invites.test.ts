import 'fake-indexeddb/auto';
import { hexToBytes } from '@noble/hashes/utils.js';
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { creatorInviteListCacheKey } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { buildBanListEdition, buildInviteLinksEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { isRootVouched } from '#src/community/protocol/fold/root-voucher.ts';
import { buildInviteBundleEvent, buildInviteRevocationEvent } from '#src/community/protocol/invites/bundle-events.ts';
import { inviteTombstoneOf } from '#src/community/protocol/invites/creator-invite-list.ts';
import { buildInviteLink, parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { parseDirectInviteBundle, unwrapDirectInvite } from '#src/community/protocol/invites/direct-invite.ts';
import { newLinkKeyPair } from '#src/community/protocol/invites/invite-secrets.ts';
import type { CreatorInviteList, InviteBundle, InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import { banListEntityId, inviteLinksEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, Epoch } from '#src/community/protocol/types.ts';
import { INVITE_LIST_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { getListData } from '#src/community/sync/list/list-access.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { refoundCommunity } from '#src/community/sync/rekey/refound-community.ts';
import { AdminDevice, userOf } from '../admin-device.fixture.ts';
import { createChannel } from '../channels/create-channel.ts';
import { loadGuestbookMembers } from '../guestbook/guestbook-members.ts';
import { entryFromInviteBundle } from '../join/invite-entry.ts';
import { openInvite } from '../join/open-invite.ts';
import { readInviteEntries } from '../join/pre-join-checks.ts';
import { setStaffTier } from '../roles/edits/member-roles.ts';
import { setOverwrite } from '../roles/edits/ranked-edits.ts';
import { keepInvites, readInviteCopy } from './creator-invite-copy.ts';
import { readCreatorInviteList, updateCreatorInviteList } from './creator-invite-list.ts';
import { createInviteLink } from './create-invite-link.ts';
import { updateInviteRegistry } from './invite-registry.ts';
import { refreshInviteLinks } from './refresh-invite-links.ts';
import { renewInviteLinks } from './renew-invite-links.ts';
import { ownInviteLinks, revokeInviteLink, revokeOwnInviteLinks } from './revoke-invite-links.ts';
import { sendDirectInvite } from './send-direct-invite.ts';
import { inviteDuty } from './use-invite-upkeep.ts';

let device: AdminDevice;
const timeout = AbortSignal.timeout.bind(AbortSignal);
beforeEach(async () => {
  // Shortens the time-outs.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 4));
  vi.stubGlobal('location', { origin: 'https://ostrel.example' });
  device = await AdminDevice.open();
  await device.found();
});
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  await device.close();
});

/** Opens the link as a person who has never seen it. */
const open = (url: string): Promise<InviteBundle> => openInvite(device.pool, parseInviteLink(url)!, device.urls);
const registered = async () => [...(await device.state()).liveInviteLinks];
const signerOf = (url: string) => parseInviteLink(url)!.linkSigner;

test('an invite link opens the community without its private channels until it is revoked', async () => {
  const access = device.access();
  const url = await createInviteLink(access, { label: 'Quay' });
  expect(await open(url)).toMatchObject({
    name: 'Harbour',
    channels: [],
    label: 'Quay',
    creator_npub: device.user.pubkey,
  });
  await vi.waitFor(async () => expect(await registered()).toEqual([signerOf(url)]));

  // One relay is unavailable and gets the revocation later.
  device.relays[1].script({ refuseEvents: 'error: busy' });
  await revokeInviteLink(access, { url });
  await expect(open(url)).rejects.toThrow('revoked');
  expect(await registered()).toEqual([]);
  expect((await readCreatorInviteList(access)).entries).toEqual([]);
  await expect(revokeInviteLink(access, { url })).rejects.toThrow("can't revoke that link");
});

test('an expired link cannot be opened, and is removed from the community’s list', async () => {
  const url = await createInviteLink(device.access(), { expiresAtMs: nowMs() + 60_000 });
  expect(await open(url)).toBeDefined();
  await vi.waitFor(async () => expect(await registered()).toEqual([signerOf(url)]));
  await vi.waitFor(async () => expect(await readInviteCopy(device.user.pubkey)).not.toHaveProperty('needsPublish'));
  vi.useFakeTimers({ toFake: ['Date'], now: nowMs() + 61_000 });
  await expect(open(url)).rejects.toThrow('expired');
  await refreshInviteLinks(device.access(), 0n);
  expect(await registered()).toEqual([]);
});

test('a revoked link leaves the community’s list even if the account’s list cannot be saved', async () => {
  const url = await createInviteLink(device.access());
  await vi.waitFor(async () => expect(await registered()).toEqual([signerOf(url)]));
  for (const relay of device.relays) {
    relay.script({ refuseEvents: ({ kind }) => (kind === INVITE_LIST_KIND ? 'error: busy' : undefined) });
  }
  await expect(revokeInviteLink(device.access(), { url })).rejects.toThrow('No relay took');
  expect(await registered()).toEqual([]);
});

test.each<[string, (url: string) => Promise<void>]>([
  [
    'the relays refuse the change of the community’s list',
    async (url) => {
      const refuseEvents = ({ kind }: { kind: number }) => (kind === STREAM_WRAP_KIND ? 'error: disk full' : undefined);
      for (const relay of device.relays) relay.script({ refuseEvents });
      await revokeInviteLink(device.access(), { url });
      for (const relay of device.relays) relay.script();
    },
  ],
  [
    'the page closes before either list is updated',
    async (url) => {
      const { entries } = await readCreatorInviteList(device.access());
      const secret = hexToBytes(entries.find((entry) => entry.url === url)!.signer_sk);
      device.relays[0].add(await buildInviteRevocationEvent(secret, nowSeconds() + 1));
    },
  ],
])('a revoked link is removed from both lists later if %s', async (_, revoke) => {
  const access = device.access();
  const url = await createInviteLink(access);
  await vi.waitFor(async () => expect(await registered()).toEqual([signerOf(url)]));
  // Another device has created a link that no list of the account has yet.
  const { pubkey: ofPhone } = newMember();
  const { id, idHex, owner } = device.community;
  const fields = nextEditionFields(await device.state(), id, owner, inviteLinksEntityId(id, parseHex32(owner)));
  await device.writeByHand(device.owner, buildInviteLinksEdition(id, owner, [signerOf(url), ofPhone], fields));
  expect(await registered()).toHaveLength(2);

  await revoke(url);
  expect(await registered()).toContain(signerOf(url));
  await refreshInviteLinks(access, 0n);
  expect(await registered()).toEqual([ofPhone]);
  const { entries, tombstones } = await publishedList();
  expect([entries, tombstones]).toMatchObject([[], [{ community_id: idHex }]]);
});

test('a link’s secret is stored before the link is published, and removed if no relay accepts it', async () => {
  const access = device.access();
  for (const relay of device.relays) {
    relay.script({ refuseEvents: ({ kind }) => (kind === INVITE_BUNDLE_KIND ? 'error: full' : undefined) });
  }
  await expect(createInviteLink(access)).rejects.toThrow(
    "Couldn't reach the community's relays to create the link. Try again.",
  );
  expect((await readInviteCopy(device.user.pubkey)).list.entries).toEqual([]);
  for (const relay of device.relays)
    relay.script({ refuseEvents: ({ kind }) => (kind === INVITE_LIST_KIND ? 'full' : undefined) });
  const url = await createInviteLink(access);
  expect((await readInviteCopy(device.user.pubkey)).list.entries).toMatchObject([{ url }]);
});

test('refreshInviteLinks renews links, except revoked ones and those from before a severed epoch', async () => {
  const access = device.access();
  const [kept, revoked] = [await createInviteLink(access), await createInviteLink(access)];
  const next = { ...device.community, root: new Uint8Array(32).fill(9), rootEpoch: 1n };
  const rootOf = async (url: string) => (await open(url)).root_epoch;
  vi.useFakeTimers({ toFake: ['Date'], now: nowMs() + 5_000 });
  const fresh = await createInviteLink({ ...access, community: next });
  await refreshInviteLinks({ ...access, community: next }, 1n);
  expect([await rootOf(kept), await rootOf(fresh)]).toEqual([0, 1]);

  // The other device's revocation of the link was lost, but not its change of the account's list.
  const { entries } = await readCreatorInviteList(access);
  const [entry] = entries.filter(({ url }) => url === revoked) as [InviteLinkEntry];
  const otherDevice = { ...access, queryClient: new QueryClient() };
  await updateCreatorInviteList(otherDevice, {
    tombstones: [{ token: entry.token, community_id: entry.community_id }],
  });
  await refreshInviteLinks({ ...access, community: next }, 0n);
  expect([await rootOf(kept), await rootOf(revoked)]).toEqual([1, 0]);

  // A device that hasn't received the new keys yet.
  await refreshInviteLinks(access, 0n);
  expect(await rootOf(kept)).toBe(1);
});

test('a new link does not remove the account’s links that were created on another device', async () => {
  const access = device.access();
  const ofPhone = await createInviteLink(access);
  await vi.waitFor(async () => expect(await readInviteCopy(device.user.pubkey)).not.toHaveProperty('needsPublish'));
  await vi.waitFor(async () => expect(await registered()).toEqual([signerOf(ofPhone)]));
  const [entry] = (await readCreatorInviteList(access)).entries;
  await getLocalDb().kv.delete(creatorInviteListCacheKey(device.user.pubkey));
  const ofLaptop = newMember().pubkey;
  const url = buildInviteLink('https://ostrel.example', ofLaptop, new Uint8Array(16), []);
  await keepInvites(access, { entries: [{ ...entry!, token: 'b', url }] });
  await updateInviteRegistry(access, (links) => [...links, ofLaptop]);
  expect(await registered()).toEqual([signerOf(ofPhone), ofLaptop]);
});

test('creating or revoking a link keeps another device’s links in the list, unless they are old', async () => {
  const access = device.access();
  const { id, owner } = device.community;
  const [ofPhone, old] = await Promise.all(
    [0, 31].map(async (days) => {
      const { pk, sk } = newLinkKeyPair();
      const secs = nowSeconds() - days * 86_400;
      device.relays[0].add(await buildInviteBundleEvent({} as InviteBundle, new Uint8Array(16), sk, secs));
      return pk;
    }),
  );
  const fields = nextEditionFields(await device.state(), id, owner, inviteLinksEntityId(id, parseHex32(owner)));
  await device.writeByHand(device.owner, buildInviteLinksEdition(id, owner, [ofPhone!, old!], fields));
  expect(await registered()).toHaveLength(2);
  const url = await createInviteLink(access);
  await vi.waitFor(async () => expect(new Set(await registered())).toEqual(new Set([ofPhone, signerOf(url)])));
  await revokeInviteLink(access, { url });
  expect(await registered()).toEqual([ofPhone]);
});

test('a change of keys renews links except revoked ones, and revokes them if it excludes a member', async () => {
  const access = device.access();
  const [kept, revoked] = [await createInviteLink(access), await createInviteLink(access)];
  await vi.waitFor(async () => expect(await registered()).toHaveLength(2));
  await revokeInviteLink(access, { url: revoked });
  const ben = userOf(newMember());
  const ofWhoMayNot = await createInviteLink(device.access(ben));
  const keyAccess = {
    ...access,
    secrets: getLocalDb().kv,
    entryNow: (idHex: string) => getListData(access)?.list.entries.find(({ community_id }) => community_id === idHex),
    readList: async () => {},
    moveApplyForm: async () => {},
    hasInviteLinks: async () => (await ownInviteLinks(access)).length > 0,
    renewInviteLinks: (community: Community, severedEpoch?: Epoch) =>
      renewInviteLinks({ ...access, community }, severedEpoch),
    loadMembers: loadGuestbookMembers,
  };
  await refoundCommunity(keyAccess, device.community, { keep: [], exclude: [] });
  expect((await open(kept)).root_epoch).toBe(1);
  await expect(open(revoked)).rejects.toThrow('revoked');
  const found = communityFromEntry(entryFromInviteBundle(await open(kept)))!;
  const { editions, state } = await readInviteEntries(device.pool, found);
  expect(isRootVouched(editions, state, found)).toBe(true);
  await renewInviteLinks(device.access(ben));
  expect((await open(ofWhoMayNot)).root_epoch).toBe(0);

  await refoundCommunity(keyAccess, device.community, { keep: [], exclude: [ben.pubkey] });
  await expect(open(kept)).rejects.toThrow('revoked');
  expect(await registered()).toEqual([]);
});

test('revokeOwnInviteLinks revokes all links, and can be retried for those that relays refuse', async () => {
  const access = device.access();
  const [first, second] = [await createInviteLink(access), await createInviteLink(access)];
  const lost = await createInviteLink(access);
  await vi.waitFor(async () => expect(await registered()).toHaveLength(3));
  const { entries } = await readCreatorInviteList(access);
  await updateCreatorInviteList(access, {
    tombstones: entries.filter(({ url }) => url === lost).map(inviteTombstoneOf),
  });
  const refuse = ({ pubkey }: { pubkey: string }) => (pubkey === signerOf(second) ? 'error: busy' : undefined);
  for (const relay of device.relays) relay.script({ refuseEvents: refuse });
  expect(await revokeOwnInviteLinks(access)).toEqual({ revoked: 1, delisted: 2, failed: 1 });
  await expect(open(first)).rejects.toThrow('revoked');
  expect(await registered()).toEqual([signerOf(second)]);
  for (const relay of device.relays) relay.script();
  expect(await revokeOwnInviteLinks(access)).toMatchObject({ revoked: 1, failed: 0 });
  await expect(open(second)).rejects.toThrow('revoked');
});

const entryOf = (token: string): InviteLinkEntry => ({
  token,
  signer_sk: '',
  community_id: '',
  url: '',
  created_at: 1,
});
const publishedList = async (): Promise<CreatorInviteList> => {
  const [event] = device.relays[0].events.filter(({ kind }) => kind === INVITE_LIST_KIND);
  return JSON.parse(await device.user.signer.nip44!.decrypt(device.user.pubkey, event!.content)) as CreatorInviteList;
};

test('createInviteLink rejects if the list is full of revoked links, until the root changes', async () => {
  const revoked = (_: unknown, index: number) =>
    inviteTombstoneOf({ ...entryOf(String(index).padStart(32, '0')), community_id: device.community.idHex });
  await updateCreatorInviteList(device.access(), { tombstones: Array.from({ length: 330 }, revoked) });
  await expect(createInviteLink(device.access())).rejects.toThrow('Your list of invite links is full');
  expect(device.relays[0].events.filter(({ kind }) => kind === INVITE_BUNDLE_KIND)).toEqual([]);

  // As far as the device knows, this may have locked somebody out.
  await device.changeRoot();
  const url = await createInviteLink(device.access());
  await vi.waitFor(async () => expect(await publishedList()).toMatchObject({ entries: [{ url }], tombstones: [] }));
});

test('updateCreatorInviteList merges the lists of the account’s devices', async () => {
  const { signer } = device.user;
  const content = await signer.nip44!.encrypt(
    device.user.pubkey,
    JSON.stringify({ entries: [entryOf('b')], theirs: 1 }),
  );
  const ahead = nowSeconds() + 100;
  device.relays[1].add(await signer.signEvent({ kind: INVITE_LIST_KIND, content, tags: [], created_at: ahead }));
  await updateCreatorInviteList(device.access(), { entries: [entryOf('a'), { ...entryOf('old'), expires_at: 5 }] });
  const list = await publishedList();
  expect(list).toMatchObject({ theirs: 1, entries: [{ token: 'a' }, { token: 'b' }] });
  expect(device.relays[0].events.find(({ kind }) => kind === INVITE_LIST_KIND)?.created_at).toBe(ahead + 1);
});

test('the account’s lists are changed once a relay’s rate limit has passed', async () => {
  for (const relay of device.relays) relay.script({ closeRequests: 'rate-limited: slow down' });
  const changes = Promise.all([device.changeRoot(), updateCreatorInviteList(device.access(), {})]);
  setTimeout(() => device.relays.forEach((relay) => relay.script()), 1_000);
  await changes;
  expect(device.community.rootEpoch).toBe(1n);
});

test.each<[string, () => Promise<void>, string]>([
  [
    'cannot be decrypted',
    async () => {
      const event = { kind: INVITE_LIST_KIND, content: 'x', tags: [], created_at: nowSeconds() };
      device.relays[0].add(await device.user.signer.signEvent(event));
    },
    "Couldn't read",
  ],
  [
    'no relay returns',
    async () => device.relays.forEach((relay) => relay.script({ closeRequests: 'error: busy' })),
    "Your relays didn't",
  ],
])('a list that %s is not replaced, and new entries are published later', async (_, breakList, message) => {
  await breakList();
  const access = device.access();
  const countBefore = device.relays[0].events.filter(({ kind }) => kind === INVITE_LIST_KIND).length;
  await expect(updateCreatorInviteList(access, { entries: [entryOf('a')] })).rejects.toThrow(message);
  expect(device.relays[0].events.filter(({ kind }) => kind === INVITE_LIST_KIND)).toHaveLength(countBefore);
  for (const relay of device.relays) {
    relay.script();
    relay.clear();
  }
  expect((await readCreatorInviteList(access)).entries).toHaveLength(1);
  expect(await publishedList()).toMatchObject({ entries: [{ token: 'a' }] });
});

test('sendDirectInvite rejects for a banned recipient', async () => {
  const { community, pool, user } = device;
  const { pubkey } = newMember();
  const fields = nextEditionFields(await device.state(), community.id, user.pubkey, banListEntityId(community.id));
  await publishControlEdition(pool, community, user.signer, buildBanListEdition(community.id, [pubkey], fields));
  await expect(sendDirectInvite(device.access(), { recipientPubkey: pubkey })).rejects.toThrow('banned here');
});

test('a direct invite contains the keys of the private channels that its recipient can read', async () => {
  const [friend, stranger] = [newMember(), newMember()];
  const { channelIdHex } = await createChannel(device.access(), { name: 'council', isPrivate: true });
  const target = { kind: 'member', id: friend.pubkey } as const;
  await setOverwrite(device.access(), { scope: channelIdHex, target, allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n });
  for (const recipient of [friend, stranger]) {
    const { signer } = userOf(recipient);
    const tags = [['relay', 'wss://inbox.example']];
    device.relays[0].add(await signer.signEvent({ kind: 10_050, content: '', tags, created_at: nowSeconds() }));
    await sendDirectInvite(device.access(), { recipientPubkey: recipient.pubkey });
    const wrap = device.relays[0].events.find((event) => event.tags.some(([, value]) => value === recipient.pubkey));
    const invite = await unwrapDirectInvite(wrap!, recipient.pubkey, signer);
    const { channels, name } = parseDirectInviteBundle(invite!.rumor.kind, invite!.rumor.content)!;
    expect([name, ...channels.map(({ id }) => id)]).toEqual([
      'Harbour',
      ...(recipient === friend ? [channelIdHex] : []),
    ]);
  }
});

test('inviteDuty is to refresh links with the permission to invite, and to revoke them without', async () => {
  const [moderator, stranger] = [newMember(), newMember()];
  await setStaffTier(device.access(), { member: moderator.pubkey, tier: 'admin' });
  const duties = async () => {
    const state = await device.state();
    return [device.owner, moderator, stranger].map(({ pubkey }) => inviteDuty(state, device.community, pubkey));
  };
  expect(await duties()).toEqual(['refresh', 'refresh', undefined]);
  await setStaffTier(device.access(), { member: moderator.pubkey });
  expect(await duties()).toEqual(['refresh', 'revoke', undefined]);
});
