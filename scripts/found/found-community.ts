/*
 * Creates a community outside the browser by running the app's own code in Node. This import comes
 * first so that IndexedDB exists before the app's modules load; the page's location and the
 * WebSocket are supplied further down. `foundCommunity` connects the owner's key to the relays,
 * publishes a relay list if there is none, creates the community and reads it back from the
 * owner's list. From that it makes an invite link and returns it with the ids of the community and
 * its first channel. The steps run one after another, and an error in any of them reaches the
 * caller.
 */
import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import { RELAY_LIST_KIND, relayListTags } from '#src/core/relay/relay-list.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import { createCommunity } from '#src/community/admin/create/create-community.ts';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { updateCreatorInviteList } from '#src/community/admin/invites/creator-invite-list.ts';
import { updateInviteRegistry } from '#src/community/admin/invites/invite-registry.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import type { CommunityList, CommunityListAction } from '#src/community/sync/list/types.ts';

export interface NewPlace {
  readonly name: string;
  readonly relays: readonly string[];
  /** The origin of the community's website. */
  readonly origin: string;
  /** The owner's key. */
  readonly secretKey: Uint8Array;
}

export interface FoundedPlace {
  readonly communityId: string;
  readonly channelId: string;
  readonly inviteUrl: string;
}

export async function foundCommunity({ name, origin, relays: addresses, secretKey }: NewPlace): Promise<FoundedPlace> {
  // Links start with the page's origin.
  Object.assign(globalThis, { location: new URL(origin) });
  // Checked before anything is signed or sent, so a list without a usable address leaves nothing
  // behind on a relay.
  const relays = normalizeRelayList(addresses.map((address) => address.trim()));
  if (relays.length === 0) throw new Error('None of these is the address of a relay.');
  const signer = new SecretKeySigner(secretKey);
  const user: SignedInUser = { method: 'nsec', pubkey: (await signer.getPublicKey()) as Pubkey, signer };
  const pool = new RoutedRelayPool(
    {
      account: { ...user, isLocalKey: true },
      relaySets: { poolReadRelays: relays, preferredReadRelays: [], poolWriteRelays: relays, poolSearchRelays: [] },
    },
    ((url) => new WebSocket(url)) as OpenSocket,
  );
  const release = pool.watch();
  await publishRelayList(pool, user, relays);

  const access = { pool, queryClient: new QueryClient(), relays, user };
  // `createCommunity` returns only the id. The material for reading the community is in the
  // owner's list, so `changeList` keeps the result of its latest change here for the lookup below.
  let list: CommunityList | undefined;
  const changeList = async (action: CommunityListAction) => (list = await mutateCommunityList(access, action));
  // The app always shows the main channel as "Chat", so it gets that name.
  const input = { name, relays, firstChannel: 'Chat', messageExpirationSecs: 0 };
  const { communityId } = await createCommunity({ changeList, pool, user }, input);
  // Stays undefined if the list was never changed or has no entry with this id. The community
  // exists by then, which is why the error messages from here on say so.
  const entry = list?.entries.find(({ community_id: id }) => id === communityId);
  const community = entry && communityFromEntry(entry);
  if (!community) throw new Error('The community is there, but the list of its owner could not be read.');
  const state = await newestControlState(community);
  // The channel is looked up in the published state, since `createCommunity` isn't asked for its
  // id. The first one that is neither deleted nor private is taken.
  const channel = [...state.channels.values()].find(({ deleted, isPrivate }) => !deleted && !isPrivate);
  if (!channel) throw new Error('The community is there, but its first channel could not be read.');

  const inviter = { ...access, community };
  const inviteUrl = await createInviteLink(inviter);
  // Follow-up steps for the link. Each needs the result of the previous one.
  await updateCreatorInviteList(inviter, {});
  // The links pass through unchanged: this call is made for the update itself and not to add or
  // remove a link.
  await updateInviteRegistry(inviter, (links) => links);
  release();
  return { communityId, channelId: channel.channelIdHex, inviteUrl };
}

/** Publishes a relay list for a new account, so that others can find it. An existing list is kept. */
async function publishRelayList(pool: RoutedRelayPool, { pubkey, signer }: SignedInUser, relays: readonly string[]) {
  // One event is enough to show that the account has a list. Publishing another would replace the
  // relays that its owner chose elsewhere.
  const known = await pool.query([{ kinds: [RELAY_LIST_KIND], authors: [pubkey], limit: 1 }]);
  if (known.length > 0) return;
  const event = await signer.signEvent({
    kind: RELAY_LIST_KIND,
    content: '',
    tags: relayListTags(relays.map((url) => ({ url, read: true, write: true }))),
    created_at: nowSeconds(),
  });
  // Success on a single relay is enough. If none accepts the event, this throws, and
  // `foundCommunity` stops before it creates anything.
  await publishToAnyRelay(pool, relays, event, 'None of the relays takes events. Is each address right?');
}
