import { useQueryClient } from '@tanstack/react-query';
import { useContext, useEffect, useEffectEvent, useRef } from 'react';
import { every } from '#src/core/clock.ts';
import { savePushPrefs } from '#src/core/config/account-config.ts';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting, useSettings } from '#src/core/config/use-setting.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { relayListFromEvent } from '#src/core/relay/relay-list.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { setPreferredVoiceServer } from '#src/core/voice/preferred-server.ts';
import { useListRepair } from '../../lists/own/use-list-repair.ts';
import { forgetOldEditions } from '../documents/read-settings-doc.ts';
import { withRelayList } from '../relay-list-in-config.ts';
import { allKeyrings } from '../keys/settings-keyring.ts';
import { useSettingsKeys } from '../keys/use-settings-keys.ts';
import { useConfigDocSync } from '../sync/use-config-doc-sync.ts';
import { useFirstChoice } from '../sync/use-first-choice.ts';
import { ALL_SELF_STATE_QUERY_KEYS, queryKeyForEvent, SETTINGS_DEPENDENT_KEYS } from './self-state.ts';
import { useListsInConfig } from './use-lists-in-config.ts';
import { watchSelfState } from './watch-self-state.ts';

/** Every read position results in a new edition, and some pages stay open for weeks. */
const DAY_MS = 86_400_000;
/** A remote signer may never decrypt the settings. After this time, the account's lists no longer wait for it. */
const KEYS_TIMEOUT_MS = 5_000;

/** Syncs the account's settings and lists with its other devices. */
export function LiveSettings(): null {
  useConfigDocSync('metadata');
  useConfigDocSync('rail');
  useConfigDocSync('notifications');
  useConfigDocSync('dms');
  useFirstChoice();
  useListsInConfig();
  useSettingsOutsideConfig();
  useSelfState();
  return null;
}

/** Copies settings for code that doesn't have access to the account's configuration. */
function useSettingsOutsideConfig(): void {
  const { preferredVoiceServer, pushPrefs } = useSettings(['preferredVoiceServer', 'pushPrefs']);
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  useEffect(() => setPreferredVoiceServer(preferredVoiceServer), [preferredVoiceServer]);
  // Otherwise an account that has chosen none would start with this one's.
  useEffect(() => registerExitReset('voice server', () => setPreferredVoiceServer('')), []);
  useEffect(() => savePushPrefs(pushPrefs, pubkey), [pushPrefs, pubkey]);
}

function useSelfState(): void {
  const { nostr: pool } = useNostr();
  const { updateConfig } = useAppContext();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const { keys, isFetched } = useSettingsKeys();
  const relays = selfStateRelays(relaySettings, pubkey).toSorted().join(' ');
  const keyringIds = allKeyrings(keys)
    .map(({ id }) => id)
    .join();
  const repairList = useListRepair();
  const wantsDocuments = useSetting('automaticSettingsSync');

  const refresh = (queryKeys: readonly (readonly unknown[])[]) => {
    for (const queryKey of queryKeys) void queryClient.invalidateQueries({ queryKey });
  };

  const watchedKeys = useRef<string>(undefined);
  const watch = useEffectEvent((account: string) => {
    const areKeysNew = watchedKeys.current !== undefined && watchedKeys.current !== keyringIds;
    watchedKeys.current = keyringIds;
    return watchSelfState({
      pool,
      eventStore,
      pubkey: account,
      relays: relays.split(' '),
      keys: wantsDocuments ? keys : undefined,
      areKeysNew,
      onStale: (queryKey) => {
        // The screens already show a change in progress, and the code that makes it reads the list again afterwards.
        if (queryClient.isMutating({ mutationKey: queryKey }) === 0) void queryClient.invalidateQueries({ queryKey });
      },
      onList: (event) =>
        void repairList(event).then((isChanged) => isChanged && refresh([queryKeyForEvent(event) ?? []])),
      onRelayList: (event) => {
        const list = relayListFromEvent(event);
        if (list) updateConfig((config) => withRelayList(config, list));
      },
    });
  });
  useEffect(() => {
    if (!pubkey || !relays) return undefined;
    if (isFetched) return watch(pubkey);
    let stop: Release | undefined;
    const timer = setTimeout(() => {
      stop = watch(pubkey);
    }, KEYS_TIMEOUT_MS);
    return () => {
      clearTimeout(timer);
      stop?.();
    };
  }, [eventStore, isFetched, keyringIds, pool, pubkey, relays, wantsDocuments]);

  const forget = useEffectEvent(async () => forgetOldEditions(await eventStore, keys));
  useEffect(() => {
    if (!keyringIds) return undefined;
    const tidy = () => void forget().catch(() => {}); // The next day tries again.
    tidy();
    return every(DAY_MS, tidy);
  }, [keyringIds]);

  useOnChange(relays, () => refresh(ALL_SELF_STATE_QUERY_KEYS));
  useOnChange(isFetched ? keyringIds : undefined, () => refresh(SETTINGS_DEPENDENT_KEYS));
}

/** Doesn't run for the first value. */
function useOnChange(value: string | undefined, action: () => void): void {
  const seen = useRef<string>(undefined);
  const act = useEffectEvent(action);
  useEffect(() => {
    if (value === undefined) return;
    if (seen.current !== undefined && seen.current !== value) act();
    seen.current = value;
  }, [value]);
}
