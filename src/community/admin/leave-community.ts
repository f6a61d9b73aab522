import type { QueryClient } from '@tanstack/react-query';
import { nowMs, sleep } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { dropPendingJoin } from '#src/community/sync/list/pending-joins.ts';
import { removeCommunityLocally } from '#src/community/sync/list/remove-community-locally.ts';
import type { CommunityListAction, CommunityRemoval } from '#src/community/sync/list/types.ts';
import {
  outboxDisplayState,
  outboxEntriesOf,
  outboxReady,
  removeOutboxEntry,
} from '#src/community/sync/outbox/channel-outbox.ts';
import { removeChannelRow } from '#src/community/sync/send/channel-rows.ts';
import { withdrawMessage } from '#src/community/sync/send/withdraw-message.ts';
import { clearPendingGuestbookJoin } from './guestbook/pending-guestbook-joins.ts';
import { publishGuestbookEntry } from './guestbook/publish-guestbook-entry.ts';

/** Who leaves, and what leaving takes. */
export interface LeaveAccess {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
  readonly queryClient: QueryClient;
  /** Changes the published list. */
  readonly changeList: (action: CommunityListAction) => Promise<unknown>;
  readonly removeFromRail: (key: string) => void;
}

/** A signer on another device may never answer. Nobody is kept in a community by that. */
const SIGNATURE_WAIT_MS = 5_000;

/**
 * Resolves when the community is gone from this device, with or without a network. What the relays don't have by then
 * is kept and reaches them later, also when the page closes. `joinedAt`: as the account's list has it.
 */
export async function leaveCommunity(access: LeaveAccess, community: Community, joinedAt = 0): Promise<void> {
  const { idHex } = community;
  // First, since it takes the community's keys and a signature: a page that closes before it has both has left nothing.
  await queueLeaveEntry(access, community);

  await dropCommunity(access, idHex, joinedAt);
  clearPendingGuestbookJoin(access.user.pubkey, idHex);
}

/**
 * Takes the community off the account: off this device at once, and off the published list as soon as it can be reached.
 * Invites that came after `leftAt` still count.
 */
export async function dropCommunity(
  { changeList, queryClient, removeFromRail, user }: Omit<LeaveAccess, 'pool'>,
  idHex: CommunityId,
  joinedAt: number,
  leftAt = nowMs(),
  removedBy?: CommunityRemoval,
): Promise<void> {
  // The device that joined may be ahead of this one, and of two entries in the list the later one counts.
  const removedAt = Math.max(leftAt, joinedAt);
  await removeCommunityLocally(queryClient, user.pubkey, idHex, removedAt, removedBy);
  await dropPendingJoin(user.pubkey, idHex);
  await dropFailedMessages(queryClient, user.pubkey, idHex);
  removeFromRail(tavrineChannelReadKey(idHex));
  changeList({ type: 'remove', communityId: idHex, removedAt, removedBy }).catch((error: Error) =>
    syncLog(
      'list2',
      `leave ${idHex.slice(0, 8)}: vault write failed (${error.message}) — left locally, the next sync republishes it`,
    ),
  );
}

/** What was changed or taken back there still has to reach the others. */
const CORRECTION_KINDS: readonly number[] = [DELETION_KIND, CHANNEL_EDIT_KIND];

/**
 * Nobody sees them any more who could discard them, and logging out would warn of them for ever. For whoever comes back they
 * would stand there as if they had been sent.
 */
async function dropFailedMessages(queryClient: QueryClient, viewer: Pubkey, idHex: CommunityId): Promise<void> {
  await outboxReady();
  for (const entry of outboxEntriesOf(viewer)) {
    const { channelIdHex, communityIdHex, kind, rumorId } = entry;
    if (communityIdHex !== idHex || CORRECTION_KINDS.includes(kind)) continue;
    if (outboxDisplayState(entry) !== 'failed') continue;
    removeChannelRow(queryClient, channelIdHex, rumorId);
    removeOutboxEntry(rumorId);
    await withdrawMessage(idHex, channelIdHex, rumorId).catch(() => {}); // Nobody is kept in by a faulty device.
  }
}

/** Tells the other members, as well as it can be done. */
async function queueLeaveEntry({ pool, user }: LeaveAccess, community: Community): Promise<void> {
  const isQueued = new AbortController();
  const onQueued = () => isQueued.abort();
  publishGuestbookEntry(pool, community, user, { type: 'leave', onQueued }).catch(onQueued);
  await sleep(SIGNATURE_WAIT_MS, isQueued.signal);
}
