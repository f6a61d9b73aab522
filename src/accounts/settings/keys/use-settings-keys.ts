import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { lazyModule } from '#src/core/waves.ts';
import { translate } from '#src/i18n/translate.ts';
import { readSettingsRoot } from './read-settings-root.ts';
import { NO_SETTINGS_KEYS, type SettingsKeys } from './settings-keyring.ts';

export const SETTINGS_ROOTS_KEY = ['settings-root'] as const;
export const settingsRootQueryKey = (pubkey: string) => [...SETTINGS_ROOTS_KEY, pubkey] as const;

/** The pause after a signer didn't answer. */
const LATE_RETRY_MS = 30_000;

const loadRootMaker = lazyModule('page', () => import('./ensure-settings-root.ts'));

const NOT_LOGGED_IN = { id: 'useSettingsKeys.notLoggedIn', defaultMessage: 'Not logged in' };

/** The keys of the account's synced documents, as far as this device knows them. */
export function useSettingsKeys() {
  const { user } = useContext(CurrentUserContext);
  const { nostr: pool } = useNostr();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const pubkey = user?.pubkey ?? '';
  const { data: keys = NO_SETTINGS_KEYS, isFetched } = useQuery({
    queryKey: settingsRootQueryKey(pubkey),
    queryFn: async () => (user ? readSettingsRoot(await eventStore, user.signer, user.pubkey) : NO_SETTINGS_KEYS),
    enabled: user !== undefined,
    staleTime: Infinity,
    networkMode: 'always',
    structuralSharing: false,
    refetchInterval: ({ state }) => (state.data?.isLate ? LATE_RETRY_MS : false),
  });

  return {
    keys,
    isFetched,
    /** Creates a root if the user asked for synced settings. Otherwise only if older builds have synced some. */
    ensure: async (isExplicit = false): Promise<SettingsKeys> => {
      if (!user) throw new Error(translate(NOT_LOGGED_IN));
      const access = { pool, store: await eventStore, user, relays: selfStateRelays(relaySettings, user.pubkey) };
      const { ensureSettingsRoot } = await loadRootMaker();
      const ensured = await ensureSettingsRoot(access, isExplicit, async (created) => {
        const { copyLegacySettingsDocs } = await import('../documents/copy-legacy-settings-docs.ts');
        await copyLegacySettingsDocs({ ...access, keys: created });
      });
      queryClient.setQueryData(settingsRootQueryKey(pubkey), ensured);
      return ensured;
    },
  };
}
