import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { startProfiles } from '#src/core/profiles/profile-sync.ts';
import { useKnownAuthor } from '#src/core/profiles/use-author.ts';
import { NostrContext } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { startSync } from '#src/core/sync/sync-scheduler.ts';
import { ProfileHookContext } from '#src/shell/ui/people/people-context.ts';
import { AccountName } from './account-avatar.tsx';
import { useLoggedInAccounts } from './use-logged-in-accounts.ts';

function Accounts() {
  const { currentUser, otherUsers } = useLoggedInAccounts();
  return [currentUser!, ...otherUsers].map((account) => <AccountName key={account.id} account={account} />);
}

test('relays are only asked for the profile of the active account, not for those of others on this device', async () => {
  const logins = ['active', 'other'].map((id) => {
    const secretKey = generateSecretKey();
    return { id, type: 'nsec', pubkey: getPublicKey(secretKey), data: { nsec: nsecEncode(secretKey) } };
  });
  localStorage.setItem(LOGIN_KEY, JSON.stringify(logins));
  const asked = new Set<string>();
  const query = async ([filter]: readonly NostrFilter[]) => {
    for (const author of filter?.authors ?? []) asked.add(author);
    return [];
  };
  const nostr = { query, routeOf: () => [] } as unknown as RelayPool;
  markBootSettled();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // Updates happen outside of `act`.
  const root = createRoot(document.createElement('div'));
  for (const release of [startSync(), startProfiles(), () => root.unmount()]) onTestFinished(release);
  root.render(
    <QueryClientProvider client={new QueryClient()}>
      <EventStoreProvider>
        <NostrContext value={{ nostr }}>
          <ProfileHookContext value={useKnownAuthor}>
            <Accounts />
          </ProfileHookContext>
        </NostrContext>
      </EventStoreProvider>
    </QueryClientProvider>,
  );
  await vi.waitFor(() => expect([...asked]).toEqual([logins[0]!.pubkey]), 5_000);
});
