// Seals prove who wrote a rumor, and the store doesn't keep them. Those of control editions are stored separately,
// because they are carried over when the community's root changes. Those of messages are kept in memory, for reports
// and quotes.
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import type { KvEntry } from '#src/core/contracts/store.ts';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { sealKey } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { WrittenIdSet } from '#src/core/store/written-id-set.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND, ENCRYPTED_SEAL_KIND, PLAIN_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';

const QUOTED_KINDS: ReadonlySet<number> = new Set([CHAT_MESSAGE_KIND, COMMENT_KIND, CHANNEL_EDIT_KIND]);

/** In order of insertion. Limited, because a seal with its encrypted text is larger than the message. */
const inMemory = new BoundedMap<string, NostrEvent>(500);
const written = new WrittenIdSet();
/** Seals that are being stored can't be read yet. */
const underway = new Set<Promise<void>>();

/** Never rejects: the rumors can be read without their seals. */
export function cacheSeals(communityIdHex: CommunityId, rows: readonly OpenedRumorRow[]): Promise<void> {
  const lasting: KvEntry[] = [];
  for (const { author, kind, rumorId, seal, sealKind } of rows) {
    // Unsent rows have a placeholder.
    if (!seal?.sig || isRemovedMessage(rumorId)) continue;
    const key = sealKey(communityIdHex, rumorId);
    if (sealKind === ENCRYPTED_SEAL_KIND) {
      if (QUOTED_KINDS.has(kind) && !isUserBlocked(author)) inMemory.renew(key, seal);
    } else if (sealKind === PLAIN_SEAL_KIND && !written.has(key)) {
      lasting.push({ key, value: seal });
    }
  }
  if (lasting.length === 0) return Promise.resolve();
  const storing = getLocalDb()
    .kv.setMany(lasting)
    .then(
      () => {
        for (const { key } of lasting) written.add(key);
      },
      () => {}, // Receiving the rumors again brings the seals too.
    )
    .finally(() => underway.delete(storing));
  underway.add(storing);
  return storing;
}

/**
 * Stores a seal permanently, for rumors that may have to be sent again without asking the user for a signature. Never
 * rejects.
 */
export const keepSeal = (communityIdHex: CommunityId, rumorId: EventId, seal: NostrEvent): Promise<void> =>
  getLocalDb()
    .kv.set(sealKey(communityIdHex, rumorId), seal)
    .catch(() => {}); // Stored the next time it is received.

export async function getCachedSeal(communityIdHex: CommunityId, rumorId: EventId): Promise<NostrEvent | undefined> {
  const key = sealKey(communityIdHex, rumorId);
  const kept = inMemory.get(key);
  if (kept) return kept;
  await Promise.all(underway);
  const stored = await getLocalDb()
    .kv.get(key)
    .catch(() => undefined);
  return (stored as NostrEvent | null | undefined) ?? undefined;
}

export async function forgetCachedSeals(communityIds: readonly CommunityId[], rumorId: EventId): Promise<void> {
  const keys = communityIds.map((communityId) => sealKey(communityId, rumorId));
  for (const key of keys) inMemory.delete(key);
  // A worker that is storing the seal may write it after it was deleted here.
  await Promise.all(underway);
  await Promise.allSettled(keys.map((key) => getLocalDb().kv.delete(key)));
}

export function resetSealCache(): void {
  inMemory.clear();
  written.clear();
}
