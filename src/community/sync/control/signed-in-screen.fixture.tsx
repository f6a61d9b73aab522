// For tests: a signed-in member's screen, with the app's own database, relays and query cache.
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { nsecEncode } from 'nostr-tools/nip19';
import { type ReactNode, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, vi } from 'vitest';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import type { FixtureMember } from '../channel.fixture.ts';

const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

/** Call before the first screen is shown. */
export const signIn = ({ pubkey, sk }: FixtureMember): void =>
  localStorage.setItem(LOGIN_KEY, JSON.stringify([{ id: 'a', type: 'nsec', pubkey, data: { nsec: nsecEncode(sk) } }]));

const SETTINGS = settingsOf();

/** Returns a function that closes the screen. */
export function showScreen(screen: ReactNode, queryClient = new QueryClient()): Release {
  const root = createRoot(document.createElement('div'));
  root.render(
    <StrictMode>
      <QueryClientProvider client={queryClient}>
        <AppContext value={SETTINGS}>
          <EventStoreProvider>
            <NostrProvider relaySets={relaySets}>{screen}</NostrProvider>
          </EventStoreProvider>
        </AppContext>
      </QueryClientProvider>
    </StrictMode>,
  );
  return () => root.unmount();
}

/** Presses the button with this text as soon as it appears, also in a dialog. */
export const pressButton = (text: string): Promise<void> =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === text);
    expect(button).toBeDefined();
    button!.click();
  }, 5_000);
