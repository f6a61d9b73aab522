// Deletes what users blocked by the operator have written from the device, instead of just hiding it.
import type { QueryClient } from '@tanstack/react-query';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { SarvikDB } from '#src/core/contracts/store.ts';
import { COMMUNITY_TENANT_PREFIX, DM_TENANT_PREFIX } from '#src/core/names/databases.ts';
import { authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { STORE_TENANTS } from '#src/core/store/tenants.ts';
import { forgetDecryptCacheEntry, purgeDecryptCacheForAuthor } from '#src/accounts/signers/purge-decrypt-cache.ts';
import { forgetRenderCacheFor } from '#src/chat/render/text/render-token-cache.ts';
import { forgetOpenedChatRumor } from '../../opening/opened-wraps.ts';
import { REDACTION_KEEP_TAGS } from '../channel-kinds.ts';
import { stripAuthorFromStore } from '../remove-rumors.ts';
import { forgetCachedSeals } from '../seal-cache.ts';
import { releaseEventMedia, tenantIdsOf } from './media-release.ts';
import { forgetDecryptedPlaintext } from '#src/core/store/plaintext-memo.ts';
import { redactAuthorInQueryCache } from './query-cache-scrub.ts';
import { purgeAuthorFromSnapshots } from './purge-snapshots.ts';

const DIRECT_MESSAGE_KIND = 4;
/** For private messages, the participants and the replied-to message are kept too. */
const KEPT_TAGS: ReadonlySet<string> = new Set([...REDACTION_KEEP_TAGS, 'p', 'e']);

/** Removes all texts by an author from a store. Resolves to the removed events. */
type AuthorPurge = (author: Pubkey) => Promise<readonly Rumor[]>;
const purges = new Set<AuthorPurge>();

/** For higher folders with their own stores. */
export function onAuthorPurged(purge: AuthorPurge): Release {
  purges.add(purge);
  return () => void purges.delete(purge);
}

interface PurgeOptions {
  readonly viewer: Pubkey;
  readonly queryClient: QueryClient;
}

/** Messages are emptied but keep their position. Errors in one store don't affect the others. */
export async function purgeBlockedAuthor(author: Pubkey, { viewer, queryClient }: PurgeOptions): Promise<void> {
  if (!isUserBlocked(author)) return;
  const redactQueries = () => redactAuthorInQueryCache(queryClient, author, KEPT_TAGS);
  queryClient.setQueryData(authorQueryKey(author), {});
  redactQueries();

  const db = getLocalDb();
  const tenants = await tenantIdsOf(db);
  const communities = tenants
    .filter((id) => id.startsWith(COMMUNITY_TENANT_PREFIX))
    .map((id) => id.slice(COMMUNITY_TENANT_PREFIX.length) as CommunityId);
  const [written, spoken, plain] = await Promise.all([
    settled(communities.map((id) => stripAuthorFromStore(id, author))),
    settled(Array.from(purges, (purge) => purge(author))),
    settled(tenants.filter(isPlainTenant).map((id) => removeFromTenant(db, id, author))),
  ]);

  const removed = [...written, ...spoken, ...plain];
  for (const { id } of removed) {
    forgetOpenedChatRumor(id as EventId);
    forgetDecryptedPlaintext(id);
    forgetRenderCacheFor(id);
  }
  await Promise.allSettled([
    purgeAuthorFromSnapshots(author),
    purgeDecryptCacheForAuthor(author),
    ...written.map(({ id }) => forgetCachedSeals(communities, id as EventId)),
    ...plain
      .filter(({ kind }) => kind === DIRECT_MESSAGE_KIND)
      .map(({ content }) => forgetDecryptCacheEntry(viewer, 'nip04', author, content)),
  ]);
  for (const event of removed) releaseEventMedia(event);
  redactQueries(); // Components may have read the stores in the meantime.
}

/** Removes the media of a muted user from the caches. */
export async function evictMediaOf(author: string): Promise<void> {
  const db = getLocalDb();
  const stores = (await tenantIdsOf(db)).filter((id) => !isServiceTenant(id));
  for (const event of await settled(stores.map((id) => db.tenant(id).query([{ authors: [author] }])))) {
    releaseEventMedia(event);
  }
}

/** Parked wraps and service queues contain no readable texts. */
const isServiceTenant = (id: string): boolean =>
  id === STORE_TENANTS.t2Park || id === STORE_TENANTS.serviceQueue || id.startsWith(`${STORE_TENANTS.serviceQueue}:`);

const isPlainTenant = (id: string): boolean =>
  !isServiceTenant(id) && !id.startsWith(COMMUNITY_TENANT_PREFIX) && !id.startsWith(DM_TENANT_PREFIX);

/** Not permanent: if the user is unblocked, their profile is loaded again. */
async function removeFromTenant(db: SarvikDB, id: string, author: Pubkey): Promise<Rumor[]> {
  const store = db.tenant(id);
  const events = await store.query([{ authors: [author] }]);
  if (events.length > 0) await store.remove([{ ids: events.map((event) => event.id) }]);
  return events;
}

async function settled(purging: readonly Promise<readonly Rumor[]>[]): Promise<Rumor[]> {
  const outcomes = await Promise.allSettled(purging);
  return outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? outcome.value : []));
}
