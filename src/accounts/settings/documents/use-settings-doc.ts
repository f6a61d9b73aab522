import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { NO_SETTINGS_KEYS, type SettingsDocName, type SettingsKeys } from '../keys/settings-keyring.ts';
import { settingsRootQueryKey, useSettingsKeys } from '../keys/use-settings-keys.ts';
import { readSettingsDocVersions, type SettingsDocVersion } from './read-settings-doc.ts';
import { settingsDocQueryKey } from './settings-doc-key.ts';
import type { SettingsDoc } from './settings-doc.ts';
import type { SettingsDocChange, SettingsDocWriteOptions } from './write-settings-doc.ts';

const loadWriter = lazyModule('page', () => import('./write-settings-doc.ts'));

const MESSAGES = messageDescriptorMap({
  noNip44: { id: 'useSettingsDoc.noNip44', defaultMessage: "Your way of signing in can't encrypt settings" },
  noWriteRelay: {
    id: 'useSettingsDoc.noWriteRelay',
    defaultMessage: 'Add an account write relay before synchronizing private settings',
  },
});

const NO_VERSIONS: readonly SettingsDocVersion[] = [];

/** One synced document as stored on this device. Background sync updates it. */
export function useSettingsDoc(name: SettingsDocName) {
  const { user } = useContext(CurrentUserContext);
  const { nostr: pool } = useNostr();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const { keys, isFetched: areKeysRead, ensure } = useSettingsKeys();
  const hasNip44Support = user?.signer.nip44 !== undefined;
  const queryKey = settingsDocQueryKey(name, user?.pubkey ?? '');
  const { data, isFetched, isLoading } = useQuery({
    queryKey,
    queryFn: async () => {
      if (!user) return null;
      const { pubkey, signer } = user;
      // The keys of the last render may be outdated.
      const latestKeys = queryClient.getQueryData<SettingsKeys>(settingsRootQueryKey(pubkey)) ?? NO_SETTINGS_KEYS;
      const sources = await readSettingsDocVersions(
        { store: await eventStore, signer, pubkey, keys: latestKeys },
        name,
      );
      return sources[0] ? { ...sources[0], sources } : null;
    },
    enabled: hasNip44Support && areKeysRead,
    staleTime: Infinity,
    networkMode: 'always',
  });

  const key = keys.keyring?.settings[name];
  return {
    doc: data?.doc,
    event: data?.event,
    /** All readable editions, newest first. */
    sources: data?.sources ?? NO_VERSIONS,
    /**
     * Whether it is stored where the account's next device may not find it: under a former root, or where older builds
     * put it.
     */
    isMisplaced: data != null && key !== undefined && data.event.pubkey !== key.pubkey,
    isLoading,
    isFetched,
    hasNip44Support,
    /** Replaces these fields on the account's relays. Rejects with a message for the user. */
    update: async (
      change: SettingsDoc | SettingsDocChange,
      options: SettingsDocWriteOptions = {},
    ): Promise<SettingsDocVersion | undefined> => {
      if (!user || !hasNip44Support) throw new Error(translate(MESSAGES.noNip44));
      const relays = selfStateRelays(relaySettings, user.pubkey);
      if (relays.length === 0) throw new Error(translate(MESSAGES.noWriteRelay));
      const { writeSettingsDoc } = await loadWriter();
      const access = { pool, store: await eventStore, user, keys: await ensure(), relays };
      const toPatch = change instanceof Function ? change : () => change;
      const onSigned = async (version: SettingsDocVersion) => {
        await options.onSigned?.(version);
        await queryClient.cancelQueries({ queryKey });
        queryClient.setQueryData(queryKey, { ...version, sources: [version] });
      };
      // Another edition may have arrived meanwhile.
      const readAgain = () => void queryClient.invalidateQueries({ queryKey });
      return writeSettingsDoc(access, name, toPatch, { ...options, onSigned }).finally(readAgain);
    },
  };
}

export const useMetadataSettingsDoc = () => useSettingsDoc('metadata');
