// The servers that take an account's uploads.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { blossomServerTags, normalizeBlossomServerUrl } from '#src/core/media/media-servers.ts';
import { changeList } from '../own/change-list.ts';
import { tagsWithout } from '../own/list-tags.ts';
import { readList, type ListAccess } from '../own/read-list.ts';
import type { ListCache, ListData } from '../own/use-own-list.ts';

const MEDIA_SERVER_LIST_KIND = 10_063;
const READ_TIMEOUT_MS = 6_000;

const UNCONFIRMED = {
  id: 'useBlossomServerList.unconfirmed',
  defaultMessage: 'Could not confirm your current media-server list; no changes were published',
};

export interface MediaServerListData extends ListData {
  readonly servers: readonly string[];
}

export async function loadMediaServerList(
  access: ListAccess,
  cached: MediaServerListData | undefined,
  signal?: AbortSignal,
): Promise<MediaServerListData> {
  const options = { timeoutMs: READ_TIMEOUT_MS, signal, known: cached?.event };
  const { newest } = await readList(access, MEDIA_SERVER_LIST_KIND, options);
  return { event: newest ?? null, servers: newest ? blossomServerTags(newest) : [] };
}

/** Resolves with the servers as they were published. */
export async function publishMediaServerList(
  access: ListAccess,
  cache: ListCache<MediaServerListData>,
  urls: readonly string[],
): Promise<{ readonly servers: readonly string[]; readonly createdAt: NostrEvent['created_at'] }> {
  const servers = urls.flatMap((url) => normalizeBlossomServerUrl(url) ?? []);
  const event = await changeList(access, {
    kind: MEDIA_SERVER_LIST_KIND,
    unconfirmed: UNCONFIRMED,
    known: () => cache.get()?.event,
    edit: ({ newest }) => ({
      tags: [...tagsWithout(newest, 'server'), ...servers.map((url) => ['server', url])],
      content: newest?.content ?? '',
    }),
    keep: (published, { isComplete }) => cache.set({ event: published, servers }, isComplete),
  });
  return { servers, createdAt: event.created_at };
}
