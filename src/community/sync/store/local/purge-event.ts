import type { QueryClient } from '@tanstack/react-query';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { COMMUNITY_TENANT_PREFIX } from '#src/core/names/databases.ts';
import { VELK_EDIT_KIND } from '#src/core/nostr/velk-kinds.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { forgetDecryptCacheEntry, purgeDecryptCacheForEvent } from '#src/accounts/signers/purge-decrypt-cache.ts';
import { forgetRenderCacheFor } from '#src/chat/render/text/render-token-cache.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { forgetOpenedChatRumor } from '../../opening/opened-wraps.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { forgetCachedSeals } from '../seal-cache.ts';
import { forgetTexts } from '../text-removals.ts';
import { findMediaSharers, releaseUnsharedMedia, tenantIdsOf } from './media-release.ts';
import { forgetDecryptedPlaintext } from '#src/core/store/plaintext-memo.ts';
import { removeFromQueryCache } from './query-cache-scrub.ts';
import { markRemovedMessage } from '#src/core/store/removed-messages.ts';
import { dropFromSnapshots } from './purge-snapshots.ts';

const DIRECT_MESSAGE_KIND = 4;
const EDIT_KINDS = [CHANNEL_EDIT_KIND, VELK_EDIT_KIND];
const MAX_EDITS = 200;

type Purge = (eventIds: readonly string[]) => Promise<unknown>;
const purges = new Set<Purge>();

/** For higher folders with their own copies of messages, such as private conversations. */
export function onEventsPurged(purge: Purge): Release {
  purges.add(purge);
  return () => void purges.delete(purge);
}

/** Permanently removes an event and its edits from this device. Errors in one store don't affect the others. */
export async function purgeEventLocally(
  viewer: Pubkey,
  event: Rumor,
  { queryClient }: { readonly queryClient?: QueryClient } = {},
): Promise<void> {
  const db = getLocalDb();
  const forgetInMemory = (id: string) => {
    markRemovedMessage(viewer, id as EventId);
    forgetOpenedChatRumor(id as EventId);
    forgetDecryptedPlaintext(id);
    forgetRenderCacheFor(id);
    if (queryClient) removeFromQueryCache(queryClient, id);
  };
  forgetInMemory(event.id);
  const tenants = await tenantIdsOf(db);
  const filter = { kinds: EDIT_KINDS, authors: [event.pubkey], '#e': [event.id], limit: MAX_EDITS };
  const edits = await Promise.all(
    tenants.map((id) =>
      db
        .tenant(id)
        .query([filter])
        .catch(() => []),
    ),
  );
  const purged = [event, ...edits.flat()];
  const ids = purged.map(({ id }) => id);
  for (const id of ids.slice(1)) forgetInMemory(id);
  await db.forget(ids).catch(() => {});

  const communityIds = tenants
    .filter((id) => id.startsWith(COMMUNITY_TENANT_PREFIX))
    .map((id) => id.slice(COMMUNITY_TENANT_PREFIX.length) as CommunityId);
  await Promise.allSettled([
    dropFromSnapshots(ids),
    ...communityIds.map((id) => forgetTexts(id, purged)),
    ...Array.from(purges, (purge) => purge(ids)),
    ...ids.map((id) => forgetCachedSeals(communityIds, id as EventId)),
    purgeDecryptCacheForEvent(viewer, event),
    forgetDirectMessage(viewer, event),
  ]);
  for (const removed of purged) {
    releaseUnsharedMedia(removed.tags, removed.content, await findMediaSharers(db, removed));
  }
}

async function forgetDirectMessage(viewer: Pubkey, { kind, pubkey, tags, content }: Rumor): Promise<void> {
  const peer = pubkey === viewer ? tagValue(tags, 'p') : pubkey;
  if (kind === DIRECT_MESSAGE_KIND && peer) await forgetDecryptCacheEntry(viewer, 'nip04', peer, content);
}
