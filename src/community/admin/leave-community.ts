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
import type { ChannelOutboxEntry } from '#src/community/sync/outbox/types.ts';
import { removeChannelRow } from '#src/community/sync/send/channel-rows.ts';
import { withdrawMessage } from '#src/community/sync/send/withdraw-message.ts';
import { clearPendingGuestbookJoin } from './guestbook/pending-guestbook-joins.ts';
import { publishGuestbookEntry } from './guestbook/publish-guestbook-entry.ts';

/** What leaving a community needs. */
export interface LeaveAccess {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
  readonly queryClient: QueryClient;
  /** Changes the community list and publishes it. */
  readonly changeList: (action: CommunityListAction) => Promise<unknown>;
  readonly removeFromRail: (key: string) => void;
}

/** A remote signer may never respond. Leaving must work anyway. */
const SIGNATURE_WAIT_MS = 5_000;

/**
 * Resolves when the community has been removed from this device, even without a network connection. Anything the relays
 * don't have by then is queued, even if the page closes. `joinedAt`: from the account's list.
 */
export async function leaveCommunity(access: LeaveAccess, community: Community, joinedAt = 0): Promise<void> {
  const { idHex } = community;
  // Comes first, because it needs the community's keys and a signature. If the page closes before it is queued, the
  // user hasn't left.
  await queueLeaveEntry(access, community);

  await dropCommunity(access, idHex, joinedAt);
  clearPendingGuestbookJoin(access.user.pubkey, idHex);
}

/**
 * Removes the community from this device immediately, and from the published list as soon as possible. Invites that
 * arrive after `leftAt` still count.
 */
export async function dropCommunity(
  { changeList, queryClient, removeFromRail, user }: Omit<LeaveAccess, 'pool'>,
  idHex: CommunityId,
  joinedAt: number,
  leftAt = nowMs(),
  removedBy?: CommunityRemoval,
): Promise<void> {
  // The device that joined may have a fast clock, and the list counts the later of a join and a leave.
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

/** Deletions and signed edits still have to reach the other members. */
const isCorrection = ({ kind, wrap }: ChannelOutboxEntry): boolean =>
  kind === DELETION_KIND || (kind === CHANNEL_EDIT_KIND && wrap !== undefined);

/**
 * The user can no longer see and discard them, and logging out would always warn about them. If the user rejoined, they
 * would look as if they had been sent.
 */
async function dropFailedMessages(queryClient: QueryClient, viewer: Pubkey, idHex: CommunityId): Promise<void> {
  await outboxReady();
  for (const entry of outboxEntriesOf(viewer)) {
    const { channelIdHex, communityIdHex, rumorId } = entry;
    if (communityIdHex !== idHex || isCorrection(entry)) continue;
    if (outboxDisplayState(entry) !== 'failed') continue;
    removeChannelRow(queryClient, channelIdHex, rumorId);
    removeOutboxEntry(rumorId);
    // A storage error must not keep the user from leaving.
    await withdrawMessage(idHex, channelIdHex, rumorId).catch(() => {});
  }
}

/** Informs the other members if possible. */
async function queueLeaveEntry({ pool, user }: LeaveAccess, community: Community): Promise<void> {
  const isQueued = new AbortController();
  const onQueued = () => isQueued.abort();
  publishGuestbookEntry(pool, community, user, { type: 'leave', onQueued }).catch(onQueued);
  await sleep(SIGNATURE_WAIT_MS, isQueued.signal);
}
