import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { NostrContext } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { EPHEMERAL_STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { ChannelFixture, newMember } from '#src/community/sync/channel.fixture.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { ChannelTypers } from './channel-typers.tsx';

/** A relay that only sends this wrap. */
const relayWith = (wrap: NostrEvent) => ({
  async *req() {
    yield ['EVENT', '1', wrap];
    await new Promise(() => {});
  },
});

test('a banned member who types is not shown', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here is triggered by subscriptions
  const general = new ChannelFixture();
  const ana = newMember();
  const wrap = general.wrap(await general.seal('', { kind: 23_311, from: ana }), { kind: EPHEMERAL_STREAM_WRAP_KIND });
  const pool = { relay: () => relayWith(wrap) } as unknown as RelayPool;
  const page = {
    community: freshCommunity('Harbour', ana.pubkey, ['wss://relay.example' as RelayUrl]).community,
    channel: { ...general.channel(), current: general.stream() },
  };
  const screen = document.createElement('div');
  const root = createRoot(screen);
  const show = (...banned: readonly string[]) =>
    root.render(
      <QueryClientProvider client={new QueryClient()}>
        <EventStoreProvider>
          <NostrContext value={{ nostr: pool }}>
            <CommunityPageContext value={{ ...page, control: { banned: new Set(banned) } } as unknown as CommunityPage}>
              <ChannelTypers messages={[]} />
            </CommunityPageContext>
          </NostrContext>
        </EventStoreProvider>
      </QueryClientProvider>,
    );
  const status = () => screen.querySelector('[role=status]');
  show();
  await vi.waitFor(() => expect(status()).not.toBeNull(), 5_000);
  show(ana.pubkey);
  await vi.waitFor(() => expect(status()).toBeNull());
  root.unmount();
  vi.unstubAllGlobals();
});
