import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { nowSeconds } from '#src/core/clock.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext, type AppContextValue } from '#src/core/config/app-context.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { until } from '#src/core/until.fixture.ts';
import { presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { LiveSettings } from '../settings/live/live-settings.tsx';
import { noteRelayChoice } from '../settings/live/relay-choices.ts';
import { useKnownPeers } from './follows/use-known-peers.ts';
import { useCachedGroupListServers } from './groups/group-list-copy.ts';
import { useUserGroupList, useUserGroupListMutation } from './groups/use-user-group-list.ts';
import { MuteListProvider } from './mutes/mute-list-provider.tsx';
import { useBlockToggle } from './mutes/use-block-toggle.ts';
import { SEARCH_RELAY_LIST_KIND } from './search-relays/search-relay-list.ts';
import { useSearchRelayList } from './search-relays/use-search-relay-list.ts';
import { useServerProfile, useServerProfileLabel } from './server-profile/use-server-profile.ts';
import {
  edition,
  newestOn,
  ownTags,
  pubkey,
  startAccountNetwork,
  unseal,
  user,
  type AccountNetwork,
} from './own/account-device.fixture.ts';

const [ana, ben] = ['a'.repeat(64), 'b'.repeat(64)] as [string, string];

let network: AccountNetwork;
let root: Root;
let settings: AppContextValue;
let releaseToasts: Release;
const toasts: Toast[] = [];

beforeEach(async () => {
  localStorage.clear();
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  network = await startAccountNetwork();
  await network.openDevice();
  settings = settingsOf({ appRelays: network.relays.map(({ url }) => url) });
  root = createRoot(document.createElement('div'));
  releaseToasts = presentToasts({ show: (toast) => toasts.push(toast), dismiss: () => {} });
  toasts.length = 0;
});
afterEach(async () => {
  await act(async () => root.unmount());
  releaseToasts();
  await network.close();
  vi.unstubAllGlobals();
});

/** Mounts a screen that calls the hook. `current` is the hook's last result. */
async function show<Value>(useValue: () => Value, users: readonly SignedInUser[] = [user], services?: ReactNode) {
  const shown: { current: Value | undefined } = { current: undefined };
  function Screen() {
    shown.current = useValue();
    return null;
  }
  const urls = settings.getConfig().appRelays;
  const relaySets = { poolReadRelays: urls, preferredReadRelays: urls, poolWriteRelays: urls, poolSearchRelays: urls };
  await act(async () =>
    root.render(
      <QueryClientProvider client={new QueryClient()}>
        <AppContext value={settings}>
          <EventStoreProvider>
            <CurrentUserContext value={{ ...(users[0] && { user: users[0] }), users }}>
              <NostrProvider relaySets={relaySets as never}>
                <MuteListProvider>
                  <Screen />
                  {services}
                </MuteListProvider>
              </NostrProvider>
            </CurrentUserContext>
          </EventStoreProvider>
        </AppContext>
      </QueryClientProvider>,
    ),
  );
  return shown as { readonly current: Value };
}

test('useBlockToggle shows a change while it is pending, and reverts it if no relay answers', async () => {
  const toggle = await show(() => useBlockToggle(ana));
  expect(toggle.current).toMatchObject({ muted: false, canMute: true, label: 'Block' });
  for (const relay of network.relays) relay.script({ delayMs: 100 });
  let blocking = toggle.current.toggle();
  await until(() => expect(toggle.current).toMatchObject({ muted: true, pending: true }));
  expect(toasts).toMatchObject([{ title: 'Blocked' }]);
  await act(() => blocking);
  await until(() => expect(toggle.current).toMatchObject({ muted: true, pending: false, label: 'Unblock' }));

  for (const relay of network.relays) relay.script({ silent: true });
  blocking = toggle.current.toggle();
  await until(() => expect(toggle.current.muted).toBe(false));
  await act(() => blocking);
  expect(toasts.at(-1)).toMatchObject({ title: "Couldn't unblock", variant: 'destructive' });
  await until(() => expect(toggle.current.muted).toBe(true));
});

test('two users blocked in quick succession both stay blocked while the blocks are published', async () => {
  const seen = new Set<string>();
  const toggles = await show(
    () => {
      const both = [useBlockToggle(ana), useBlockToggle(ben)] as const;
      seen.add(both.map(({ muted }) => muted).join());
      return both;
    },
    [user],
    <LiveSettings />,
  );
  const isWatched = () =>
    network.relays.every(({ received }) => received.some((frame) => JSON.stringify(frame).includes('10050,')));
  await until(() => expect(isWatched()).toBe(true));
  for (const relay of network.relays) relay.script({ delayMs: 100 });
  const first = toggles.current[0].toggle();
  await until(() => expect(toggles.current[0].muted).toBe(true));
  const second = toggles.current[1].toggle();
  await until(() => expect(toggles.current[1].muted).toBe(true));
  seen.clear();
  await act(() => Promise.all([first, second]));
  expect([...seen]).toEqual(['true,true']);
});

test('search relays chosen offline survive an older list from a relay and yield to a newer one', async () => {
  const listOf = (url: string, created_at: number) =>
    edition({ kind: SEARCH_RELAY_LIST_KIND, created_at, tags: [['relay', url]] });
  network.relays[0].add(listOf('wss://old.example', 1_000));
  settings.updateConfig((config) => ({ ...config, searchRelays: ['wss://chosen.example'] }));
  noteRelayChoice(pubkey, SEARCH_RELAY_LIST_KIND);
  const list = await show(useSearchRelayList, [user], <LiveSettings />);
  await until(() => expect(list.current.relays).toEqual(['wss://old.example']));
  expect(settings.getConfig().searchRelays).toEqual(['wss://chosen.example']);

  network.relays[0].add(listOf('wss://later.example', nowSeconds() + 5));
  // On a slow machine, the screens have just been refreshed for the old list, and the next refresh waits for 15 seconds.
  await vi.waitFor(() => until(() => expect(settings.getConfig().searchRelays).toEqual(['wss://later.example'])));
});

test('search relays chosen on another device apply here although one relay is down', async () => {
  const [alive, dead] = network.relays;
  alive.add(edition({ kind: SEARCH_RELAY_LIST_KIND, tags: [['relay', 'wss://old.example']] }));
  dead.script({ down: true });
  const list = await show(useSearchRelayList, [user], <LiveSettings />);
  await until(() => expect(settings.getConfig().searchRelays).toEqual(['wss://old.example']));
  noteRelayChoice(pubkey, SEARCH_RELAY_LIST_KIND);
  settings.updateConfig((config) => ({ ...config, searchRelays: ['wss://chosen.example'] }));
  await act(() => list.current.publish(['wss://chosen.example']));

  const { created_at, tags } = newestOn([alive], SEARCH_RELAY_LIST_KIND)!;
  const marks = tags.filter(([name]) => name === 'changes');
  alive.add(
    edition({
      kind: SEARCH_RELAY_LIST_KIND,
      created_at: created_at + 1,
      tags: [['relay', 'wss://later.example'], ...marks],
    }),
  );
  // The live subscription waits some seconds for settings that only the dead relay may have.
  await vi.waitFor(() => until(() => expect(settings.getConfig().searchRelays).toEqual(['wss://later.example'])));
});

test('a block is merged with the list of a relay that closed the request at first', async () => {
  const [busy] = network.relays;
  const toggle = await show(() => useBlockToggle(ana), [user], <LiveSettings />);
  const isWatched = () => busy.received.some((frame) => JSON.stringify(frame).includes('10050,'));
  await until(() => expect(isWatched()).toBe(true));
  busy.script({ closeRequests: 'error: busy' });
  await act(() => toggle.current.toggle());
  expect(toasts.at(-1)).toMatchObject({ title: 'Blocked' });

  busy.script();
  busy.add(edition({ kind: 10_000, created_at: nowSeconds() - 1_000, tags: [['p', ben]] }));
  await until(() => {
    for (const relay of network.relays) expect(ownTags(newestOn([relay], 10_000))).toContainEqual(['p', ben]);
  });
  expect(await unseal(newestOn(network.relays, 10_000))).toEqual([['p', ana]]);
  await until(() => expect(toggle.current).toMatchObject({ muted: true, pending: false }));
});

test.each([
  ['oneself', pubkey, [user]],
  ['another user while signed out', ana, []],
])('useBlockToggle cannot block %s', async (_, target, users) => {
  const toggle = await show(() => useBlockToggle(target), users);
  expect(toggle.current.canMute).toBe(false);
  await act(() => toggle.current.toggle());
  expect(toasts).toEqual([]);
});

test('useKnownPeers returns the followed users except blocked ones', async () => {
  const follows = edition({
    kind: 3,
    tags: [
      ['p', ana],
      ['p', ben],
    ],
  });
  for (const relay of network.relays) relay.add(follows, edition({ kind: 10_000, tags: [['p', ben]] }));
  const peers = await show(useKnownPeers);
  await until(() =>
    expect(peers.current).toMatchObject({ knownPeers: [ana], authoritativeReady: true, isLoading: false }),
  );
  expect([peers.current.isKnown(ana, false), peers.current.isKnown(ben, true)]).toEqual([true, false]);
});

test('an added server joins the relay pool; a removed one leaves the pool and the navigation rail', async () => {
  const url = 'wss://groups.example';
  settings.updateConfig((config) => ({
    ...config,
    railLayout: [{ type: 'folder', id: 'f', name: 'F', keys: [url, 't2:a'] }],
  }));
  const shown = await show(() => ({
    list: useUserGroupList(),
    change: useUserGroupListMutation().mutateAsync,
    poolServers: useCachedGroupListServers(pubkey),
  }));
  await act(() => shown.current.change({ type: 'add-server', url }));
  await until(() => {
    expect(shown.current.poolServers).toEqual([url]);
    expect(shown.current.list.data).toMatchObject({ servers: [url], wireReady: true });
  });
  await act(() => shown.current.change({ type: 'remove-server', url: `${url}/` }));
  await until(() => expect(shown.current.poolServers).toEqual([]));
  expect(settings.getConfig().railLayout).toEqual([{ type: 'item', key: 't2:a' }]);
});

test('a server nickname is queued if the server is down, and discarded if the server rejects it', async () => {
  const server = network.relays[0]!;
  const shown = await show(() => ({
    change: useServerProfile(server.url).mutateAsync,
    label: useServerProfileLabel(server.url, pubkey).data,
  }));
  server.script({ refuseEvents: 'blocked: members only' });
  await act(() => expect(shown.current.change({ nickname: 'Ana' })).rejects.toThrow('members only'));
  expect(await listOutbox()).toEqual([]);

  server.script({ down: true });
  await act(() => shown.current.change({ nickname: 'Ana' }));
  await until(() => expect(shown.current.label).toMatchObject({ nickname: 'Ana' }));
  expect(await listOutbox()).toHaveLength(1);
});
