// Removes the media of deleted messages from the caches, unless other messages use them.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RumorStore, SarvikDB } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { evictAttachmentUrlsFor } from '#src/core/media/attachment-urls.ts';
import { evictCachedMedia } from '#src/core/media/media-cache.ts';
import { quoteSearchWords } from '#src/core/store/search-language.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { collectMediaRefs, type MediaRefs } from './media-refs.ts';

type MediaSource = Pick<Rumor, 'tags' | 'content'>;

const PROFILE_KIND = 0;
/** Messages in channels, groups and private conversations. */
const SHOWING_KINDS = [CHAT_MESSAGE_KIND, 14, 15, POLL_KIND, COMMENT_KIND];
const MAX_ATTACHED = 20;
const MAX_MENTIONED = 5;

const releasedKeys = new Set<string>();

export const resetMediaReleaseKeys = (): void => releasedKeys.clear();

export function releaseUnsharedMedia(tags: Rumor['tags'], content: string, others: Iterable<MediaSource>): void {
  const shared = collectMediaRefs([], '');
  for (const other of others) collectMediaRefs(other.tags, other.content, shared);
  const { urls, hashes } = collectMediaRefs(tags, content);
  for (const url of urls) if (!shared.urls.has(url)) evictAttachmentUrlsFor(url);
  for (const hash of hashes) if (!shared.hashes.has(hash)) void evictCachedMedia(hash);
}

/** For events by purged authors, even if others use the same media. */
export function releaseEventMedia({ kind, tags, content }: Pick<Rumor, 'kind' | 'tags' | 'content'>): void {
  releaseUnsharedMedia(tags, kind === PROFILE_KIND ? profilePictures(content) : content, []);
}

/** Runs once per key while the page is open. `loadOthers` loads further messages that may use the same media. */
export async function forgetMediaOnce(
  key: string,
  tags: Rumor['tags'],
  content: string,
  others: readonly MediaSource[],
  loadOthers?: () => Promise<readonly MediaSource[]>,
): Promise<void> {
  if (releasedKeys.has(key)) return;
  if (releasedKeys.size === 0) registerExitReset('media releases', resetMediaReleaseKeys);
  releasedKeys.add(key);
  try {
    releaseUnsharedMedia(tags, content, [...others, ...((await loadOthers?.()) ?? [])]);
  } catch {
    releasedKeys.delete(key); // It isn't known who else uses them, so they are kept for now.
  }
}

export const tenantIdsOf = (db: SarvikDB): Promise<string[]> => db.tenantIds().catch(() => []);

/** Other stored events that use the same media. */
export async function findMediaSharers(db: SarvikDB, event: Rumor): Promise<Rumor[]> {
  const refs = collectMediaRefs(event.tags, event.content);
  if (refs.urls.size === 0 && refs.hashes.size === 0) return [];
  const tenants = await tenantIdsOf(db);
  const found = await Promise.all(tenants.map((id) => findNaming(db.tenant(id), refs)));
  return [...new Map(found.flat().map((other) => [other.id, other])).values()].filter(({ id }) => id !== event.id);
}

async function findNaming(store: RumorStore, { urls, hashes }: MediaRefs): Promise<Rumor[]> {
  const attached = { '#imeta': Array.from(urls, (url) => `url ${url}`), limit: MAX_ATTACHED };
  const mentioned = [...hashes, ...urls].map((text) => ({
    kinds: SHOWING_KINDS,
    search: quoteSearchWords(text),
    limit: MAX_MENTIONED,
  }));
  const filters = urls.size > 0 ? [attached, ...mentioned] : mentioned;
  const found = await Promise.all(filters.map((filter) => store.query([filter]).catch(() => [])));
  return found.flat();
}

function profilePictures(content: string): string {
  const { picture, banner } = parseJsonObject(content) ?? {};
  return [picture, banner].filter((url) => typeof url === 'string').join(' ');
}
