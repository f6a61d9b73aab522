import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { dmRelayListKey } from '#src/core/names/later-query-keys.ts';
import { translate } from '#src/i18n/translate.ts';
import { useOwnList } from '../own/use-own-list.ts';
import { loadDmRelayList } from './dm-relay-list.ts';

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
      const { publishDmRelayList } = await import('./publish-dm-relay-list.ts');
      return publishDmRelayList(access, cache, urls, shown);
    },
  };
}
