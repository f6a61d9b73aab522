import { lazyModule } from '#src/core/waves.ts';
import { translate } from '#src/i18n/translate.ts';
import { useOwnList } from '../own/use-own-list.ts';
import { loadMediaServerList } from './media-server-list.ts';

const loadPublishing = lazyModule('elsewhere', () => import('./publish-media-server-list.ts'));

export const mediaServerListKey = (pubkey = '') => ['blossom-server-list', pubkey] as const;

const NOT_LOGGED_IN = { id: 'useBlossomServerList.notLoggedIn', defaultMessage: 'Not logged in' };
const NO_SERVERS: readonly string[] = [];

/** The servers for the signed-in account's uploads, and a function to change them. */
export function useBlossomServerList() {
  const { access, cache, data, isLoading, refetch } = useOwnList(mediaServerListKey, loadMediaServerList);
  return {
    servers: data?.servers ?? NO_SERVERS,
    event: data?.event ?? null,
    isLoading,
    refetch,
    publish: async (urls: readonly string[], shown?: readonly string[]) => {
      if (!access) throw new Error(translate(NOT_LOGGED_IN));
      const { publishMediaServerList } = await loadPublishing();
      return publishMediaServerList(access, cache, urls, shown);
    },
  };
}
