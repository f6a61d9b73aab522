import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { saveGroupListCopy } from '#src/accounts/lists/groups/group-list-copy.ts';
import { edition, pubkey, startAccountNetwork, user } from '#src/accounts/lists/own/account-device.fixture.ts';
import { ReadStateContext, type ReadStateMap } from '#src/accounts/read-marks/read-state-context.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { groupReadKey } from '#src/core/names/room-keys.ts';
import { groupScope } from '#src/core/names/wire-scopes.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { getEventStore } from '#src/core/store/event-store.ts';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { until } from '#src/core/until.fixture.ts';
import { DesktopUnreadBadge } from './desktop-unread-badge.tsx';

vi.hoisted(() => Object.assign(globalThis, { ENV: { RELAY_GROUPS: 'true' } }));

test('the desktop badge counts groups with unread messages, and muted groups only with unread mentions', async () => {
  const setBadge = vi.fn<(count: number) => void>();
  vi.stubGlobal('sarvikDesktop', { isDesktop: true, setBadge });
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  const network = await startAccountNetwork();
  await network.openDevice();
  const relay = network.relays[0].url;
  const ids = ['loud', 'muted', 'read'];
  await saveGroupListCopy(pubkey, {
    event: edition({ kind: 10_009 }),
    servers: [relay],
    groups: ids.map((id) => ({ id, relay })),
  });
  const secret = generateSecretKey();
  const write = async (group: string, ...tags: string[][]) => {
    const message = { kind: 9, content: '', created_at: 100, tags: [['h', group], ...tags] };
    const store = await getEventStore();
    await store.event(signWithSecretKey(message, secret, getPublicKey(secret) as Pubkey), { relay });
    act(() => announceWireScopes([groupScope(group)]));
  };
  for (const id of ids) await write(id);

  const root = createRoot(document.createElement('div'));
  const show = (readState: ReadStateMap) =>
    act(async () =>
      root.render(
        <QueryClientProvider client={new QueryClient()}>
          <AppContext value={settingsOf({ notifLevels: { [groupReadKey(relay, 'muted')]: 'nothing' } })}>
            <EventStoreProvider>
              <CurrentUserContext value={{ user, users: [user] }}>
                <NostrProvider
                  relaySets={{ poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] }}
                >
                  <ReadStateContext value={{ readState, getLastRead: () => 0, markRead: () => {}, hydrate: () => {} }}>
                    <DesktopUnreadBadge />
                  </ReadStateContext>
                </NostrProvider>
              </CurrentUserContext>
            </EventStoreProvider>
          </AppContext>
        </QueryClientProvider>,
      ),
    );
  onTestFinished(async () => {
    act(() => root.unmount());
    await network.close();
    vi.unstubAllGlobals();
  });
  const read = { [groupReadKey(relay, 'read')]: 100 };
  await show(read);
  await until(() => expect(setBadge).toHaveBeenLastCalledWith(1));
  await write('muted', ['p', pubkey]);
  await until(() => expect(setBadge).toHaveBeenLastCalledWith(2));
  await show({ ...read, [groupReadKey(relay, 'loud')]: 100 });
  await until(() => expect(setBadge).toHaveBeenLastCalledWith(1));
});
