import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { communityRekeyScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import type { RootStanding } from '#src/community/sync/rekey/follow-root.ts';
import { useStranded } from '#src/community/sync/rekey/use-stranded.ts';
import { useKeyNews, useRootRekeyWatch } from './use-key-watch.ts';

const { community } = freshCommunity('Harbour', newMember().pubkey, []);
const look = vi.hoisted(() => vi.fn<() => Promise<RootStanding>>());
vi.mock('#src/community/sync/rekey/follow-root.ts', () => ({ followRoot: look }));
vi.mock('./use-key-access.ts', () => ({ useKeyAccess: () => ({ entryNow: () => ({}) }) }));

function Page() {
  useRootRekeyWatch(community, { isOpen: true });
  useKeyNews(community);
  return useStranded(community) ? 'stranded' : 'current';
}

test('an open page looks for new keys as soon as they are announced', async () => {
  look.mockReset().mockResolvedValue('current');
  const page = document.createElement('div');
  const root = createRoot(page);
  const client = new QueryClient();
  act(() =>
    root.render(
      <QueryClientProvider client={client}>
        <Page />
      </QueryClientProvider>,
    ),
  );
  await act(() => vi.waitFor(() => expect(look).toHaveBeenCalled()));
  look.mockResolvedValue('stranded');
  announceWireScopes([communityRekeyScope(community.idHex)]);
  await act(() => vi.waitFor(() => expect(look).toHaveBeenCalledTimes(2), 5_000));
  expect(page.textContent).toBe('stranded');
  act(() => root.unmount());
});
