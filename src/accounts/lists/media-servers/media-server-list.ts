// The servers for an account's uploads.
import { blossomServerTags } from '#src/core/media/media-servers.ts';
import { readList, type ListAccess } from '../own/read-list.ts';
import type { ListData } from '../own/use-own-list.ts';

export const MEDIA_SERVER_LIST_KIND = 10_063;
/**
 * Six seconds, passed to readList as its time limit.
 */
const READ_TIMEOUT_MS = 6_000;

export interface MediaServerListData extends ListData {
  readonly servers: readonly string[];
}

export async function loadMediaServerList(
  access: ListAccess,
  cached: MediaServerListData | undefined,
  signal?: AbortSignal,
): Promise<MediaServerListData> {
  // The cached event is passed along as the edition already known.
  const options = { isShown: true, timeoutMs: READ_TIMEOUT_MS, signal, known: cached?.event };
  const { newest } = await readList(access, MEDIA_SERVER_LIST_KIND, options);
  // If no edition is found, the result is an empty server list with a null event, not an error.
  return { event: newest ?? null, servers: newest ? blossomServerTags(newest) : [] };
}
