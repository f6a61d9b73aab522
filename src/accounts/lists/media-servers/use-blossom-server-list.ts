import { mediaServerListKey } from '#src/core/names/later-query-keys.ts';
import { translate } from '#src/i18n/translate.ts';
import { useOwnList } from '../own/use-own-list.ts';
import { loadMediaServerList } from './media-server-list.ts';

const NOT_LOGGED_IN = { id: 'useBlossomServerList.notLoggedIn', defaultMessage: 'Not logged in' };
const NO_SERVERS: readonly string[] = [];

/** The servers that take the signed-in account's uploads, and the way to choose others. */
export function useBlossomServerList() {
  const { access, cache, data, isLoading, refetch } = useOwnList(mediaServerListKey, loadMediaServerList);
  return {
    servers: data?.servers ?? NO_SERVERS,
    event: data?.event ?? null,
    isLoading,
    refetch,
    publish: async (urls: readonly string[], shown?: readonly string[]) => {
      if (!access) throw new Error(translate(NOT_LOGGED_IN));
      const { publishMediaServerList } = await import('./publish-media-server-list.ts');
      return publishMediaServerList(access, cache, urls, shown);
    },
  };
}
