// For tests: a device of an account that is used for years. Import it after `startAs`, so that each device has its own
// memory and storage.
import { bytesToHex } from '@noble/hashes/utils.js';
import { QueryClient } from '@tanstack/react-query';
import { changeFollow } from '#src/accounts/lists/follows/change-follow.ts';
import { loadFollowList } from '#src/accounts/lists/follows/follow-list.ts';
import { changeBlock, finishBlocks } from '#src/accounts/lists/mutes/change-block.ts';
import { loadMuteList } from '#src/accounts/lists/mutes/load-mute-list.ts';
import { readLocalBlocks, withLocalBlocks } from '#src/accounts/lists/mutes/local-blocks.ts';
import { evenIfQueued } from '#src/accounts/lists/own/change-list.ts';
import { createUserSigner } from '#src/accounts/login/create-signer.ts';
import type { LoginRecord } from '#src/accounts/login/login-record.ts';
import { writeSettingsDoc } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { ensureSettingsRoot } from '#src/accounts/settings/keys/ensure-settings-root.ts';
import { createCommunity } from '#src/community/admin/create/create-community.ts';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { readCreatorInviteList, updateCreatorInviteList } from '#src/community/admin/invites/creator-invite-list.ts';
import { revokeInviteLink } from '#src/community/admin/invites/revoke-invite-links.ts';
import { dropCommunity } from '#src/community/admin/leave-community.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { newInviteToken, newLinkKeyPair } from '#src/community/protocol/invites/invite-secrets.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { foldControlPlaneExhaustive } from '#src/community/sync/control/fold-whole-control.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { getListData, type ListAccess, setListData } from '#src/community/sync/list/list-access.ts';
import { liveCommunityEntries } from '#src/community/sync/list/live-entries.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import { syncCommunityList } from '#src/community/sync/list/sync-community-list.ts';
import type { CommunityListAction } from '#src/community/sync/list/types.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { RailItem } from '#src/core/config/app-config.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { startOutboxRetry } from '#src/core/publish/outbox-retry.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import { CachingQueryLayer } from '#src/core/relay/caching-query-layer.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import type { DmIndexEntry } from '#src/dm/index/index-entries.ts';
import { ingestDmConversationIndex, readDmIndexBuckets } from '#src/dm/index/merged-index.ts';
import { syncDmIndex } from '#src/dm/index/sync-index.ts';
import { completeRelays, relaysToComplete, watchMissedRelays } from './complete-relays.ts';

export type LastingDevice = Awaited<ReturnType<typeof openLastingDevice>>;

export async function openLastingDevice(login: LoginRecord, urls: readonly string[], openSocket: OpenSocket) {
  const relays = normalizeRelayList(urls);
  const relaySets = { poolReadRelays: relays, preferredReadRelays: relays, poolWriteRelays: relays };
  const pool = new RoutedRelayPool({ relaySets: { ...relaySets, poolSearchRelays: [] } }, openSocket);
  const { pubkey } = login;
  const user = { method: login.type, pubkey, signer: createUserSigner(login) };
  const eventStore = getEventStore();
  const store = await eventStore;
  const lists = { nostr: new CachingQueryLayer(pool, eventStore), eventStore, user, relays };
  const access: ListAccess = { pool, user, queryClient: new QueryClient(), relays };

  const show = async () => {};
  const changeList = (action: CommunityListAction) => mutateCommunityList(access, action);
  const entryOf = (id: string) => getListData(access)!.list.entries.find(({ community_id }) => community_id === id)!;
  const communityOf = (id: string) => communityFromEntry(entryOf(id))!;
  const inviteAccess = async (communityId: string) => {
    const community = communityOf(communityId);
    await foldControlPlaneExhaustive(pool, community);
    return { ...access, community };
  };
  const openSetup = async () => {
    const setup = { ...access, store, settings: settingsOf() };
    return { ...setup, keys: await ensureSettingsRoot(setup, true, async () => {}) };
  };
  const syncConversations = async () => syncDmIndex(await openSetup());

  return {
    follow: (person: string, follows = true) => changeFollow(lists, { pubkey: person, follows }),
    /** Resolves to `false` if the user is only blocked on this device. */
    block: async (person: string, isBlocked = true): Promise<boolean> => {
      await changeBlock(lists, person, isBlocked, show);
      return !(await readLocalBlocks(pubkey))[person]?.isOnlyHere;
    },

    found: async () => (await createCommunity({ changeList, pool, user }, { name: 'Harbour', relays })).communityId,
    /** Joins a community whose keys have changed this often. */
    join: async (changes: number): Promise<CommunityId> => {
      const { community } = freshCommunity('Tavern', pubkey, relays);
      const held_roots = Array.from({ length: changes }, (_, epoch) => ({ epoch, key: bytesToHex(randomKey32()) }));
      const material = { ...joinMaterialFromCommunity(community), root_epoch: changes, held_roots };
      const entry = { community_id: community.idHex, seed: material, current: material, added_at: nowMs() };
      await changeList({ type: 'add', entry });
      return community.idHex;
    },
    communityOf,
    joinAgain: (id: CommunityId) => changeList({ type: 'add', entry: { ...entryOf(id), added_at: nowMs() } }),
    /** Also works offline. The next `read` then publishes it. */
    leave: (id: CommunityId) => dropCommunity({ ...access, changeList, removeFromRail: () => {} }, id, 0),

    /** Adds links to the account's list that nobody can open. */
    addLinks: (community_id: CommunityId, count: number) => {
      const entries = Array.from({ length: count }, () => {
        const [token, { pk, sk }] = [newInviteToken(), newLinkKeyPair()];
        const url = buildInviteLink('https://ostrel.example', pk, token, relays);
        const secrets = { token: bytesToHex(token), signer_sk: bytesToHex(sk) };
        return { ...secrets, community_id, url, created_at: nowSeconds(), epoch: 0 };
      });
      return updateCreatorInviteList(access, { entries });
    },
    invite: async (id: CommunityId) => createInviteLink(await inviteAccess(id)),
    revoke: async (id: CommunityId, url: string) => revokeInviteLink(await inviteAccess(id), { url }),

    converse: async (people: readonly string[]) => {
      const entries = people.map((key) => ({ key, latest: { createdAt: nowSeconds(), id: key }, mine: true }));
      await ingestDmConversationIndex(pubkey, entries as DmIndexEntry[]);
      await syncConversations();
    },

    arrangeRail: async (railLayout: readonly RailItem[]) => {
      const writing = writeSettingsDoc(await openSetup(), 'rail', () => ({ railLayout }));
      await evenIfQueued(writing.then((version) => version?.event as NostrEvent | undefined));
    },
    readRail: async () => {
      let rail: readonly RailItem[] | undefined;
      await writeSettingsDoc(await openSetup(), 'rail', ([newest]) => void (rail = newest?.doc.railLayout));
      return rail;
    },

    /** Sends the relays what they have missed. */
    startSending: (): Release => {
      const complete = async (lacking: readonly RelayUrl[]) => completeRelays(await openSetup(), lacking);
      const stops = [
        startOutboxRetry(pool, 8_000),
        watchMissedRelays(() => relaysToComplete(pubkey, relays), complete),
      ];
      return () => stops.forEach((stop) => stop());
    },

    /** What the user sees on this device, after it has synced with the relays. */
    read: async () => {
      await finishBlocks(lists, show);
      const [follows, blocks] = [await loadFollowList(lists), await loadMuteList(lists)];
      const communities = await syncCommunityList(access);
      setListData(access, communities);
      const links = await readCreatorInviteList(access);
      await syncConversations();
      const conversations = (await readDmIndexBuckets(pubkey)).flatMap(({ records }) => records.map(({ key }) => key));
      return {
        follows: follows.pubkeys.toSorted(),
        blocks: [...withLocalBlocks(blocks.pubkeys, await readLocalBlocks(pubkey))].toSorted(),
        communities: liveCommunityEntries(communities.list)
          .map(({ community_id }) => community_id)
          .toSorted(),
        links: links.entries.map(({ url }) => url).toSorted(),
        conversations: conversations.toSorted(),
      };
    },
    /** The kinds of the events that no relay has accepted yet. */
    unsent: async () => (await listOutbox()).map(({ event }) => event.kind),
    close: () => pool.close(),
  };
}
