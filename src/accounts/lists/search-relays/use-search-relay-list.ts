import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { lazyModule } from '#src/core/waves.ts';
import { translate } from '#src/i18n/translate.ts';
import { useOwnList } from '../own/use-own-list.ts';
import { loadSearchRelayList } from './search-relay-list.ts';

const loadPublishing = lazyModule('elsewhere', () => import('./publish-search-relay-list.ts'));

export const searchRelayListKey = (pubkey = '') => ['search-relay-list', pubkey] as const;

const NOT_LOGGED_IN = { id: 'useSearchRelayList.notLoggedIn', defaultMessage: 'Not logged in' };
const NO_RELAYS: readonly RelayUrl[] = [];

/** The relays that the signed-in account uses for searches, and a function to change them. */
export function useSearchRelayList() {
  const { access, cache, data, isLoading, refetch } = useOwnList(searchRelayListKey, loadSearchRelayList);
  return {
    relays: data?.relays ?? NO_RELAYS,
    event: data?.event ?? null,
    decryptFailed: data?.decryptFailed === true,
    isLoading,
    refetch,
    publish: async (urls: readonly string[], shown?: readonly string[]) => {
      if (!access) throw new Error(translate(NOT_LOGGED_IN));
      const { publishSearchRelayList } = await loadPublishing();
      return publishSearchRelayList(access, cache, urls, shown);
    },
  };
}
