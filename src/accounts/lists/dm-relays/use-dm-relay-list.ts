import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { lazyModule } from '#src/core/waves.ts';
import { translate } from '#src/i18n/translate.ts';
import { useOwnList } from '../own/use-own-list.ts';
import { loadDmRelayList } from './dm-relay-list.ts';

const loadPublishing = lazyModule('elsewhere', () => import('./publish-dm-relay-list.ts'));

export const dmRelayListKey = (pubkey = '') => ['dm-relay-list', pubkey] as const;

const NOT_LOGGED_IN = { id: 'useDmRelayList.notLoggedIn', defaultMessage: 'Not logged in' };
const NO_RELAYS: readonly RelayUrl[] = [];

/** The relays on which the signed-in account receives private messages, and a function to change them. */
export function useDmRelayList() {
  const { access, cache, data, isLoading, refetch } = useOwnList(dmRelayListKey, loadDmRelayList);
  const relays = data?.relays ?? NO_RELAYS;
  return {
    relays,
    event: data?.event ?? null,
    isLoading,
    /** Whether every relay of the account has answered, so that a missing list really doesn't exist. */
    isReady: data?.wireReady === true,
    hasList: relays.length > 0,
    refetch,
    publish: async (urls: readonly string[], shown?: readonly string[]): Promise<readonly RelayUrl[]> => {
      if (!access) throw new Error(translate(NOT_LOGGED_IN));
      const { publishDmRelayList } = await loadPublishing();
      return publishDmRelayList(access, cache, urls, shown);
    },
  };
}
