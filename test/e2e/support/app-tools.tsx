// Opens a mini-app over the page, in a conversation that exists only on this page.
import { QueryClientProvider } from '@tanstack/react-query';
import { useMemo, useSyncExternalStore } from 'react';
import { createRoot } from 'react-dom/client';
import { WebxdcApp } from '#src/apps/frame/webxdc-app.tsx';
import type { ListedUpdate, MiniAppSync } from '#src/apps/types.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { Listeners } from '#src/core/listeners.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { QUERY_CLIENT } from '#src/layout/query-client.ts';

const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

export function openApp(url: string, sessionId: string) {
  let updates: readonly ListedUpdate[] = [];
  const changes = new Listeners();
  const realtime = new Listeners<[Uint8Array]>();
  const send = (payload: unknown) => {
    updates = [...updates, { id: `${updates.length}`, payload }];
    changes.notify();
  };

  function App() {
    const stateUpdates = useSyncExternalStore(
      (listener) => changes.subscribe(listener),
      () => updates,
    );
    const sync = useMemo<MiniAppSync>(
      () => ({
        stateUpdates,
        sendState: send,
        onRealtime: (listener) => realtime.subscribe(listener),
        sendRealtime: (bytes) => realtime.notify(bytes),
      }),
      [stateUpdates],
    );
    return <WebxdcApp scope={{ kind: 'dm', conversation: 'x' }} sync={sync} url={url} sessionId={sessionId} />;
  }
  const place = document.createElement('div');
  place.style.cssText = 'position:fixed;inset:0;z-index:9999';
  document.body.append(place);
  const root = createRoot(place);
  root.render(
    <QueryClientProvider client={QUERY_CLIENT}>
      <AppContext value={settingsOf()}>
        <EventStoreProvider>
          <NostrProvider relaySets={relaySets}>
            <App />
          </NostrProvider>
        </EventStoreProvider>
      </AppContext>
    </QueryClientProvider>,
  );
  return {
    send,
    payloads: () => updates.map(({ payload }) => payload),
    close() {
      root.unmount();
      place.remove();
    },
  };
}
