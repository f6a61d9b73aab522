// For tests: a device with a signed-in account and the services that sync its settings.
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { nsecEncode } from 'nostr-tools/nip19';
import { StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { RELAY_SETTINGS } from '#src/core/config/account-relays.ts';
import { type AppContextValue, useAppContext } from '#src/core/config/app-context.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { APP_CONFIG_STORAGE_KEY, LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { OutboxRetry } from '#src/core/publish/use-outbox-retry.ts';
import { NostrProvider, useNostr } from '#src/core/relay/nostr-provider.tsx';
import { planRelaySets } from '#src/core/relay/relay-sets.ts';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { useTheme } from '#src/shell/theme/use-theme.ts';
import { changeFollow } from '../lists/follows/change-follow.ts';
import { withBlocked } from '../lists/mutes/mute-list.ts';
import { updateMuteList } from '../lists/mutes/update-mute-list.ts';
import { useListAccess } from '../lists/own/use-list-access.ts';
import { changeProfile } from '../lists/profile/change-profile.ts';
import { useNotificationLevels } from '../lists/use-notification-levels.ts';
import { getCurrentUser, useCurrentUser } from '../login/current-user.ts';
import { type ReadStateContextValue, useReadState } from '../read-marks/read-state-context.ts';
import { ReadStateProvider } from '../read-marks/read-state-provider.tsx';
import { SettingsServices } from './settings-services.tsx';
import { ReadStateSync } from '../read-marks/read-state-sync.tsx';
import { restoreSettings } from './sync/restore-settings.ts';
import { SettingsBeginning } from './sync/settings-beginning.ts';

/** What a screen can do with the settings. */
export interface SettingsScreen extends AppContextValue, ReadStateContextValue {
  readonly setTheme: ReturnType<typeof useTheme>['setTheme'];
  readonly levels: ReturnType<typeof useNotificationLevels>;
  readonly follow: (pubkey: string) => Promise<unknown>;
  readonly block: (pubkey: string) => Promise<unknown>;
  readonly setProfileField: (name: string, value: string) => Promise<unknown>;
}

export interface SettingsDevice {
  readonly screen: SettingsScreen;
  /** Starts the services later, as on a device where they load after the rest of the page. */
  readonly startServices: () => void;
  /** Runs `restoreSettings`, which happens before the services start. */
  readonly restoreSettings: () => Promise<void>;
  readonly close: Release;
}

export function openSettingsDevice(secretKey: Uint8Array, pubkey: string, isSlow = false): SettingsDevice {
  const login = { id: 'a', type: 'nsec', pubkey, data: { nsec: nsecEncode(secretKey) } };
  localStorage.setItem(LOGIN_KEY, JSON.stringify([login]));
  getCurrentUser();
  let screen: SettingsScreen | undefined;
  let startServices = () => {};
  let restore = async () => {};

  function Screen() {
    const [hasServices, setHasServices] = useState(!isSlow);
    startServices = () => setHasServices(true);
    const { nostr } = useNostr();
    const settings = useAppContext();
    const { user } = useCurrentUser();
    const access = useListAccess()!;
    restore = async () => user && restoreSettings(nostr, settings, user);
    screen = {
      ...settings,
      ...useReadState(),
      setTheme: useTheme().setTheme,
      levels: useNotificationLevels(),
      follow: (person) => changeFollow(access, { pubkey: person, follows: true }),
      block: (person) => updateMuteList(access, withBlocked(person)),
      setProfileField: (name, value) =>
        changeProfile(access, {
          edit: ({ content, tags }) => ({ content: { ...content, [name]: value }, tags }),
          onKept: () => {},
        }),
    };
    return (
      <>
        <SettingsBeginning />
        {hasServices && <ReadStateSync />}
        {hasServices && <SettingsServices />}
        {hasServices && <OutboxRetry />}
      </>
    );
  }
  function SignedIn() {
    const relaySettings = useSettings([...RELAY_SETTINGS, 'searchRelays']);
    return (
      <NostrProvider relaySets={planRelaySets(relaySettings, pubkey)}>
        <CurrentUserContext value={useCurrentUser()}>
          <ReadStateProvider>
            <Screen />
          </ReadStateProvider>
        </CurrentUserContext>
      </NostrProvider>
    );
  }
  const root = createRoot(document.createElement('div'));
  root.render(
    <StrictMode>
      <AppProvider storageKey={APP_CONFIG_STORAGE_KEY}>
        <EventStoreProvider>
          <QueryClientProvider client={new QueryClient()}>
            <SignedIn />
          </QueryClientProvider>
        </EventStoreProvider>
      </AppProvider>
    </StrictMode>,
  );
  return {
    get screen() {
      if (!screen) throw new Error('The screen is not drawn yet');
      return screen;
    },
    startServices: () => startServices(),
    restoreSettings: () => restore(),
    close: () => root.unmount(),
  };
}
