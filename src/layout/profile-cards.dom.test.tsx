import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { NostrContext } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreContext } from '#src/core/store/use-event-store.tsx';
import { ACTIVE_THEME_KIND } from '#src/personal/themes/theme-event.ts';
import { RouteNavigationContext, type RouteNavigation } from '#src/shell/routes/navigation.ts';
import { ProfileCardProvider, ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { ProfileCards } from './profile-cards.tsx';

vi.mock(import('#src/core/blocklist/blocklist.ts'), async (load) => ({
  ...(await load()),
  checkUserBlocklist: async () => {},
}));
const MIRA = 'a1'.repeat(32);

test('focusing a profile link fetches the profile’s theme before the card opens', async () => {
  const query = vi.fn<(filters: readonly NostrFilter[]) => Promise<[]>>(async () => []);
  const eventStore = Promise.resolve({ query: async () => [] } as unknown as EventStore);
  const navigation = { location: { current: { pathname: '/' } }, navigate: { current: () => {} } };
  const host = document.body.appendChild(document.createElement('div'));
  const root = createRoot(host);
  await act(async () =>
    root.render(
      <RouteNavigationContext value={navigation as unknown as RouteNavigation}>
        <QueryClientProvider client={new QueryClient()}>
          <NostrContext value={{ nostr: { query } } as never}>
            <EventStoreContext value={eventStore}>
              <ProfileCards>
                <ProfileCardProvider>
                  <ProfilePreviewCard pubkey={MIRA}>
                    <button type="button">Mira</button>
                  </ProfilePreviewCard>
                </ProfileCardProvider>
              </ProfileCards>
            </EventStoreContext>
          </NostrContext>
        </QueryClientProvider>
      </RouteNavigationContext>,
    ),
  );
  await act(async () => host.querySelector('button')?.focus());
  const filter = { kinds: [ACTIVE_THEME_KIND], authors: [MIRA], limit: 1 };
  await vi.waitFor(() => expect(query.mock.calls.map(([filters]) => filters)).toEqual([[filter]]), 10_000);
  await act(async () => root.unmount());
  host.remove();
});
