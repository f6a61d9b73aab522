import { QueryClientProvider } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { useCachedGroupListServers } from '#src/accounts/lists/groups/group-list-copy.ts';
import { AccountExitGate } from '#src/accounts/login/account-exit-gate.tsx';
import { useCurrentUser, useRelayAccount } from '#src/accounts/login/current-user.ts';
import { LoginProvider } from '#src/accounts/login/login-provider.tsx';
import { ReadStateProvider } from '#src/accounts/read-marks/read-state-provider.tsx';
import { setPowDifficultyOverride } from '#src/accounts/signers/pow-difficulty.ts';
import { RELAY_SETTINGS } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { APP_CONFIG_STORAGE_KEY } from '#src/core/names/storage-keys.ts';
import { useKnownAuthor } from '#src/core/profiles/use-author.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { planRelaySets } from '#src/core/relay/relay-sets.ts';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { LocaleProvider } from '#src/i18n/locale-provider.tsx';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { BootSplash } from '#src/shell/ui/status/boot-splash.tsx';
import { ProfileHookContext } from '#src/shell/ui/people/people-context.ts';
import { AccountPeople } from './account-people.tsx';
import { AppRouter } from './app-router.tsx';
import { BootScreenHost } from './boot-screen-host.tsx';
import { LateParts } from './late-parts.tsx';
import { QUERY_CLIENT } from '#src/layout/query-client.ts';
import { SignedInServicesGate } from './signed-in-gates.tsx';

/** The providers for the whole app. Each can use those around it. */
export function AppRoot() {
  return (
    <LocaleProvider>
      <AppProvider storageKey={APP_CONFIG_STORAGE_KEY} onPowDifficulty={setPowDifficultyOverride}>
        <EventStoreProvider>
          <QueryClientProvider client={QUERY_CLIENT}>
            <LoginProvider fallback={<BootSplash />}>
              <AccountExitGate />
              <AccountRelays>
                <SignedInServicesGate variant="core" />
                <SignedInServicesGate variant="push" />
                <AppRouter />
                <BootScreenHost />
                <LateParts />
              </AccountRelays>
            </LoginProvider>
          </QueryClientProvider>
        </EventStoreProvider>
      </AppProvider>
    </LocaleProvider>
  );
}

/** Renamed so that it isn't recognised as a hook, because the compiler skips components that pass a hook on. */
const KNOWN_AUTHORS = useKnownAuthor;

function AccountRelays({ children }: { readonly children: ReactNode }) {
  const relaySettings = useSettings([...RELAY_SETTINGS, 'searchRelays']);
  const account = useRelayAccount();
  const groupServers = useCachedGroupListServers(account?.pubkey);
  return (
    <NostrProvider relaySets={planRelaySets(relaySettings, account?.pubkey, groupServers)} account={account}>
      <CurrentUserContext value={useCurrentUser()}>
        <ProfileHookContext value={KNOWN_AUTHORS}>
          <ReadStateProvider>
            <AccountPeople>{children}</AccountPeople>
          </ReadStateProvider>
        </ProfileHookContext>
      </CurrentUserContext>
    </NostrProvider>
  );
}
