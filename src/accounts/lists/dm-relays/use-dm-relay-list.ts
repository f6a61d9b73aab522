import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { lazyModule } from '#src/core/waves.ts';
import { translate } from '#src/i18n/translate.ts';
import { useOwnList } from '../own/use-own-list.ts';
import { loadDmRelayList } from './dm-relay-list.ts';

const loadPublishing = lazyModule('elsewhere', () => import('./publish-dm-relay-list.ts'));

/** Where an account wants its private messages. */
export const dmRelayListKey = (pubkey = '') => ['dm-relay-list', pubkey] as const;

const NOT_LOGGED_IN = { id: 'useDmRelayList.notLoggedIn', defaultMessage: 'Not logged in' };
const NO_RELAYS: readonly RelayUrl[] = [];

/** The relays where the signed-in account receives private messages, and the way to choose others. */
export function useDmRelayList() {
  const { access, cache, data, isLoading, refetch } = useOwnList(dmRelayListKey, loadDmRelayList);
  const relays = data?.relays ?? NO_RELAYS;
  return {
    relays,
    event: data?.event ?? null,
    isLoading,
    /** Every relay of the account has answered: a list that is not there does not exist. */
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
