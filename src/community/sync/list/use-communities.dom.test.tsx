import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { act, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { getCurrentUser } from '#src/accounts/login/current-user.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { subscribeCommunityRemovals } from './community-removals.ts';
import { joinMaterialFromCommunity } from './join-material.ts';
import { addPendingJoin } from './pending-joins.ts';
import { useCommunity, useCommunityEntries, useSavedCommunityEntries } from './use-communities.ts';
import { useCommunityListActions } from './use-community-list-actions.ts';

const sk = generateSecretKey();
const pubkey = getPublicKey(sk) as Pubkey;
let relay: TestRelay;

beforeEach(async () => {
  relay = await startTestRelay();
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal(
    'WebSocket',
    class extends WebSocket {
      constructor() {
        super(relay.url);
      }
    },
  );
  localStorage.setItem(LOGIN_KEY, JSON.stringify([{ id: 'a', type: 'nsec', pubkey, data: { nsec: nsecEncode(sk) } }]));
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await relay.close();
});

test('a join shows at once, is saved, and goes when the community is left', async () => {
  const { community } = freshCommunity('Tavern', pubkey, []);
  const current = joinMaterialFromCommunity(community);
  const entry = { community_id: community.idHex, seed: current, current, added_at: Date.now() - 1_000 };
  const seen = { all: 0, saved: 0, name: '' as string | undefined };
  let actions: ReturnType<typeof useCommunityListActions>;
  function Screen() {
    actions = useCommunityListActions();
    seen.all = useCommunityEntries().length;
    seen.saved = useSavedCommunityEntries().length;
    seen.name = useCommunity(community.idHex)?.name;
    return null;
  }
  const urls = [relay.url];
  const relaySets = { poolReadRelays: urls, preferredReadRelays: urls, poolWriteRelays: urls, poolSearchRelays: urls };
  const settings = settingsOf({ appRelays: urls });
  const root = createRoot(document.createElement('div'));
  await act(async () =>
    root.render(
      <StrictMode>
        <QueryClientProvider client={new QueryClient()}>
          <AppContext value={settings}>
            <EventStoreProvider>
              <NostrProvider relaySets={relaySets}>
                <Screen />
              </NostrProvider>
            </EventStoreProvider>
          </AppContext>
        </QueryClientProvider>
      </StrictMode>,
    ),
  );
  expect(getCurrentUser().user?.pubkey).toBe(pubkey);
  await act(async () => addPendingJoin(pubkey, entry));
  expect(seen).toEqual({ all: 1, saved: 0, name: 'Tavern' });

  await act(async () => actions.mutateAsync({ type: 'add', entry }));
  await vi.waitFor(() => expect(seen).toEqual({ all: 1, saved: 1, name: 'Tavern' }));

  const left: string[] = [];
  const release = subscribeCommunityRemovals((id) => left.push(id));
  await act(async () => actions.mutateAsync({ type: 'remove', communityId: community.idHex }));
  await vi.waitFor(() => expect(seen.saved).toBe(0));
  expect(left).toEqual([community.idHex]);
  release();
  await act(async () => root.unmount());
});
