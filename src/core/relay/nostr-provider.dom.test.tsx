import { act, StrictMode, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { RelayUrl } from '../contracts/ids.ts';
import type { EventStore } from '../contracts/store.ts';
import { EventStoreContext } from '../store/use-event-store.tsx';
import { NostrProvider, useNostr } from './nostr-provider.tsx';

afterEach(() => {
  vi.unstubAllGlobals();
});

test('NostrProvider sends the first request to the current relays, and disconnects on unmount', async () => {
  const opened: string[] = [];
  const closed: string[] = [];
  vi.stubGlobal(
    'WebSocket',
    class {
      readonly url: string;
      constructor(url: string) {
        this.url = url;
        opened.push(url);
      }
      close() {
        closed.push(this.url);
      }
    },
  );
  const eventStore = Promise.resolve({} as EventStore);
  function Screen() {
    const { nostr } = useNostr();
    useEffect(() => {
      nostr.query([{ kinds: [1] }]).catch(() => {});
    }, [nostr]);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  const render = async (relay: string, hasScreen: boolean) => {
    const relays = [`wss://${relay}.example` as RelayUrl];
    const relaySets = {
      poolReadRelays: relays,
      preferredReadRelays: relays,
      poolWriteRelays: relays,
      poolSearchRelays: relays,
    };
    await act(async () =>
      root.render(
        <StrictMode>
          <EventStoreContext value={eventStore}>
            <NostrProvider relaySets={relaySets}>{hasScreen && <Screen />}</NostrProvider>
          </EventStoreContext>
        </StrictMode>,
      ),
    );
  };
  await render('first', false);
  await render('second', true);
  await vi.waitFor(() => expect(opened).toEqual(['wss://second.example']));
  expect(closed).toEqual([]);
  await act(async () => root.unmount());
  await vi.waitFor(() => expect(closed).toEqual(opened));
});
