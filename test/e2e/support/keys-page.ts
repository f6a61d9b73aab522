// Runs in a page next to the program, with the same account and storage, and performs the key changes that the UI
// offers.
import { QueryClient } from '@tanstack/react-query';
import { bytesToHex } from '@noble/hashes/utils.js';
import { getCurrentUser } from '#src/accounts/login/current-user.ts';
import { sleep } from '#src/core/clock.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { loadGuestbookMembers } from '#src/community/admin/guestbook/guestbook-members.ts';
import { openInvite } from '#src/community/admin/join/open-invite.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { heldGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { foldControlFromStore } from '#src/community/sync/control/fold-control.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { readDeviceCopy } from '#src/community/sync/list/device-copy.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { getListData, type ListAccess } from '#src/community/sync/list/list-access.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import { refoundCommunity } from '#src/community/sync/rekey/refound-community.ts';
import type { CommunityListAction, CommunityListEntry } from '#src/community/sync/list/types.ts';

export interface KeysPage {
  banForGood(relays: readonly string[], target: string): Promise<void>;
  readEverything(relays: readonly string[]): Promise<readonly string[]>;
  rootOf(relays: readonly string[]): Promise<string>;
  rootBehind(relays: readonly string[], inviteUrl: string): Promise<string>;
}

/** The keys that a copy of the storage would still contain after the program has deleted them. */
let kept: { readonly entry: CommunityListEntry; readonly community: Community } | undefined;

/** Reads the community from the device's storage, and opens separate relay connections. */
async function openDevice(relays: readonly string[]) {
  const { user } = getCurrentUser();
  if (!user) throw new Error('nobody is signed in');
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool({ relaySets });
  pool.watch();
  const access: ListAccess = { pool, user, queryClient: new QueryClient(), relays: relays as readonly RelayUrl[] };
  const [entry] = (await readDeviceCopy(user.pubkey))?.list.entries ?? [];
  const community = entry && communityFromEntry(entry);
  if (community) kept = { community, entry };
  if (!kept) throw new Error('this device keeps no community');
  return { access, ...kept };
}

Object.assign(globalThis, {
  /** Updates the ban list first, and then gives new keys to everybody else, as a moderator's device does. */
  async banForGood(relays, target) {
    const { access, community, entry } = await openDevice(relays);
    const { pool, user } = access;
    const state = await foldControlFromStore(community);
    const fields = nextEditionFields(state, community.id, user.pubkey, banListEntityId(community.id));
    const list = buildBanListEdition(community.id, [target as Pubkey], fields);
    await publishControlEdition(pool, community, user.signer, list);
    await refoundCommunity(
      {
        pool,
        user,
        secrets: secretKv(getLocalDb().kv),
        entryNow: () => getListData(access)?.list.entries[0] ?? entry,
        readList: async () => {},
        changeList: (action) => changeList(access, action),
        moveApplyForm: async () => {},
        hasInviteLinks: async () => false,
        renewInviteLinks: async () => {},
        loadMembers: loadGuestbookMembers,
      },
      community,
      { keep: [], exclude: [target as Pubkey] },
    );
  },

  /** Everything on a relay that this device can decrypt, with any of its keys and at any address. */
  async readEverything(relays) {
    const { access, community } = await openDevice(relays);
    const keys = await allKeysOf(community);
    const filter = { kinds: [STREAM_WRAP_KIND], limit: 1_000 };
    const wraps = await access.pool.relay(relays[0]!).query([filter], { signal: AbortSignal.timeout(20_000) });
    return wraps.flatMap((wrap) =>
      keys.flatMap(({ convKey, pk }) => {
        try {
          return openStreamWrap({ ...wrap, pubkey: pk }, { pk, convKey }).finish().content;
        } catch {
          return [];
        }
      }),
    );
  },

  rootOf: async (relays) => bytesToHex((await openDevice(relays)).community.root),

  /** The community root that an invite link currently contains. */
  async rootBehind(relays, inviteUrl) {
    const { access } = await openDevice(relays);
    return (await openInvite(access.pool, parseInviteLink(inviteUrl)!, relays)).community_root;
  },
} satisfies KeysPage);

async function allKeysOf(community: Community) {
  const channels = buildCommunityChannelList(community, await foldControlFromStore(community));
  return [
    ...heldControlStreamKeys(community),
    ...heldGuestbookStreamKeys(community),
    ...channels.flatMap(({ streams }) => streams.map(({ group }) => group)),
  ];
}

/** Retries, because the program in the same page may change the list at the same time. */
async function changeList(access: ListAccess, action: CommunityListAction): Promise<unknown> {
  for (let tries = 1; ; tries++) {
    try {
      return await mutateCommunityList(access, action);
    } catch (error) {
      if (tries === 5) throw error;
      await sleep(1_000);
    }
  }
}
