import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { loadRecentByChannel } from '../../store/channel-queries.ts';
import type { ChannelRumor } from '../../store/community-store.ts';
import { useCommunityRecentRumors } from './use-community-recent-rumors.ts';

vi.mock('../../store/channel-queries.ts');

test('what comes while all channels are still being read is there when they are', async () => {
  const [pier, quay] = ['a', 'b'].map((digit) => digit.repeat(64) as ChannelId) as [ChannelId, ChannelId];
  const stored = new Map<ChannelId, ChannelRumor[]>([pier, quay].map((id) => [id, []]));
  let endReading = () => {};
  vi.mocked(loadRecentByChannel).mockImplementation(async (_, ids) => {
    const found = new Map(ids.map((id) => [id, stored.get(id) ?? []]));
    if (ids.length > 1) await new Promise<void>((resolve) => (endReading = resolve));
    return found;
  });
  let shown: string[] | undefined;
  function Newest() {
    const { byChannel } = useCommunityRecentRumors('c'.repeat(64) as CommunityId, [pier, quay]);
    shown = byChannel.get(quay)?.map(({ content }) => content);
    return null;
  }
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here happens by itself
  markBootSettled();
  const root = createRoot(document.createElement('div'));
  root.render(
    <QueryClientProvider client={new QueryClient()}>
      <Newest />
    </QueryClientProvider>,
  );
  await vi.waitFor(() => expect(loadRecentByChannel).toHaveBeenCalledOnce());
  stored.set(quay, [{ rumorId: 'd'.repeat(64), content: 'ahoy', tags: [] } as unknown as ChannelRumor]);
  announceWireScopes([channelScope(quay)]);
  await vi.waitFor(() => expect(loadRecentByChannel).toHaveBeenCalledTimes(2));
  endReading();
  await vi.waitFor(() => expect(shown).toEqual(['ahoy']));
  root.unmount();
  vi.unstubAllGlobals();
});
