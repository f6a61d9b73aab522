import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { nowSeconds, steadyMs } from '#src/core/clock.ts';
import { communityRekeyScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import type { RootStanding } from '#src/community/sync/rekey/follow-root.ts';
import type { KeyAccess } from '#src/community/sync/rekey/types.ts';
import { useStranded } from '#src/community/sync/rekey/use-stranded.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { useKeyNews, useRootRekeyWatch } from './use-key-watch.ts';

const { community } = freshCommunity('Harbour', newMember().pubkey, []);
const followRoot = vi.hoisted(() => vi.fn<(access: KeyAccess) => Promise<RootStanding>>());
const { relay } = vi.hoisted(() => ({ relay: { queryStrict: vi.fn<RelayClient['queryStrict']>() } }));
const { keyAccess } = vi.hoisted(() => ({
  keyAccess: { entryNow: () => ({}), pool: { relay: () => relay }, changeList: async () => {} },
}));
vi.mock('#src/community/sync/rekey/follow-root.ts', () => ({ followRoot }));
vi.mock('./use-key-access.ts', () => ({ useKeyAccess: () => keyAccess }));

function Page({ isListening }: { readonly isListening: boolean }) {
  useRootRekeyWatch(community, { isOpen: true });
  return (
    <>
      {useStranded(community) ? 'stranded' : 'current'}
      {isListening && <Listener />}
    </>
  );
}

/** Mounted some time after the page. */
function Listener() {
  useKeyNews(community);
  return null;
}

function Watch({ shown }: { readonly shown: Community }) {
  useRootRekeyWatch(shown, { isOpen: true });
  return null;
}

test('repeated announcements of new keys do not keep a check from completing', async () => {
  let end: (standing: RootStanding) => void = () => {};
  followRoot.mockReset().mockImplementation(() => new Promise((resolve) => (end = resolve)));
  const page = document.createElement('div');
  const root = createRoot(page);
  act(() =>
    root.render(
      <QueryClientProvider client={new QueryClient()}>
        <Page isListening />
      </QueryClientProvider>,
    ),
  );
  const litterUntil = (isDone: () => void) => {
    const litter = () => {
      announceWireScopes([communityRekeyScope(community.idHex)]);
      isDone();
    };
    return act(() => vi.waitFor(litter, { interval: 100, timeout: 10_000 }));
  };
  await litterUntil(() => expect(followRoot).toHaveBeenCalledTimes(1));
  end('current');
  // The first check began before the announcements.
  await litterUntil(() => expect(followRoot).toHaveBeenCalledTimes(2));
  const untilMs = steadyMs() + 1_500;
  await litterUntil(() => expect(steadyMs()).toBeGreaterThan(untilMs));
  expect(followRoot).toHaveBeenCalledTimes(2);
  end('stranded');
  await act(() => vi.waitFor(() => expect(page.textContent).toBe('stranded')));
  act(() => root.unmount());
});

test('an announcement of new keys triggers a check, even if it came before useKeyNews mounted', async () => {
  followRoot.mockReset().mockResolvedValue('current');
  const page = document.createElement('div');
  const root = createRoot(page);
  const client = new QueryClient();
  const show = (isListening: boolean) =>
    act(() =>
      root.render(
        <QueryClientProvider client={client}>
          <Page isListening={isListening} />
        </QueryClientProvider>,
      ),
    );
  const announce = () => announceWireScopes([communityRekeyScope(community.idHex)]);
  const expectText = (text: string) => act(() => vi.waitFor(() => expect(page.textContent).toBe(text), 5_000));
  show(false);
  await act(() => vi.waitFor(() => expect(followRoot).toHaveBeenCalled()));
  followRoot.mockResolvedValue('stranded');
  announce();
  show(true);
  await expectText('stranded');
  followRoot.mockResolvedValue('current');
  announce();
  await expectText('current');
  act(() => root.unmount());
});

test('after one change of keys, the check for the next one runs without delay', async () => {
  const { community: first } = freshCommunity('Quay', newMember().pubkey, []);
  const next = { epoch: 1n, key: randomKey32(), refounder: first.owner };
  let isMoving = false;
  followRoot.mockReset().mockImplementation(async ({ changeList, pool }) => {
    await pool.relay('wss://relay.example').queryStrict([]);
    await changeList({} as never);
    await pool.relay('wss://relay.example').queryStrict([]);
    isMoving = true;
    // The account's list changes before the check has ended.
    return new Promise(() => {});
  });
  const root = createRoot(document.createElement('div'));
  const client = new QueryClient();
  const show = (shown: Community) =>
    act(() =>
      root.render(
        <QueryClientProvider client={client}>
          <Watch shown={shown} />
        </QueryClientProvider>,
      ),
    );
  show(first);
  await act(() => vi.waitFor(() => expect(isMoving).toBe(true)));
  show(withNewRoot(first, next, nowSeconds()));
  const turns = () => relay.queryStrict.mock.calls.map(([, options]) => options?.turn);
  await act(() => vi.waitFor(() => expect(turns()).toEqual(['later', undefined, undefined, undefined])));
  act(() => root.unmount());
});
