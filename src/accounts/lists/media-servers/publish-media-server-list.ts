import type { NostrEvent } from '#src/core/contracts/events.ts';
import { blossomServerTags, normalizeBlossomServerUrl } from '#src/core/media/media-servers.ts';
import { changeList, evenIfQueued } from '../own/change-list.ts';
import { tagsWithout } from '../own/list-tags.ts';
import type { ListAccess } from '../own/read-list.ts';
import type { ListCache } from '../own/use-own-list.ts';
import { withUnseen } from '../own/with-unseen.ts';
import { MEDIA_SERVER_LIST_KIND, type MediaServerListData } from './media-server-list.ts';

const UNCONFIRMED = {
  id: 'useBlossomServerList.unconfirmed',
  defaultMessage: 'Could not confirm your current media-server list; no changes were published',
};

/** Resolves to the servers as published. `shown`: the list as the user saw it before changing it. */
export async function publishMediaServerList(
  access: ListAccess,
  cache: ListCache<MediaServerListData>,
  urls: readonly string[],
  shown?: readonly string[],
): Promise<{ readonly servers: readonly string[]; readonly createdAt: NostrEvent['created_at'] }> {
  const normalized = (list: readonly string[]) => list.flatMap((url) => normalizeBlossomServerUrl(url) ?? []);
  let servers: readonly string[] = normalized(urls);
  const change = changeList(access, {
    kind: MEDIA_SERVER_LIST_KIND,
    unconfirmed: UNCONFIRMED,
    known: () => cache.get()?.event,
    edit({ newest }) {
      servers = withUnseen(normalized(urls), {
        shown: shown && normalized(shown),
        read: cache.get()?.servers,
        published: newest ? blossomServerTags(newest) : [],
      });
      return {
        tags: [...tagsWithout(newest, 'server'), ...servers.map((url) => ['server', url])],
        content: newest?.content ?? '',
      };
    },
    keep: (published, { isComplete }) => cache.set({ event: published, servers }, isComplete),
  });
  const { created_at: createdAt } = await evenIfQueued(change);
  return { servers, createdAt };
}
