import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { loadRecentByChannel } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { useCommunityRecentRumors } from './use-community-recent-rumors.ts';

vi.mock('#src/community/sync/store/channel-queries.ts');

const [pier, quay] = ['a', 'b'].map((digit) => digit.repeat(64) as ChannelId) as [ChannelId, ChannelId];
const ahoy = { rumorId: 'd'.repeat(64), content: 'ahoy', tags: [] } as unknown as ChannelRumor;
const stored = new Map<ChannelId, ChannelRumor[]>();
/** Ends the read of several channels, which waits for this. */
let endReading = () => {};
/** The messages in the quay at each render. */
let shown: (string[] | undefined)[] = [];

function Newest({ channels }: { readonly channels: readonly ChannelId[] }) {
  const { byChannel } = useCommunityRecentRumors('c'.repeat(64) as CommunityId, channels);
  shown.push(byChannel.get(quay)?.map(({ content }) => content));
  return null;
}

let root: ReturnType<typeof createRoot>;
const client = new QueryClient();
const show = (...channels: readonly ChannelId[]) =>
  root.render(
    <QueryClientProvider client={client}>
      <Newest channels={channels} />
    </QueryClientProvider>,
  );

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // updates happen on their own
  vi.mocked(loadRecentByChannel).mockReset();
  vi.mocked(loadRecentByChannel).mockImplementation(async (_, ids) => {
    const found = new Map(ids.map((id) => [id, stored.get(id) ?? []]));
    if (ids.length > 1) await new Promise<void>((resolve) => (endReading = resolve));
    return found;
  });
  markBootSettled();
  stored.clear();
  client.clear();
  shown = [];
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  root.unmount();
  vi.unstubAllGlobals();
});

test('a message that arrives while all channels are being read is shown afterwards', async () => {
  show(pier, quay);
  await vi.waitFor(() => expect(loadRecentByChannel).toHaveBeenCalledOnce());
  stored.set(quay, [ahoy]);
  announceWireScopes([channelScope(quay)]);
  await vi.waitFor(() => expect(loadRecentByChannel).toHaveBeenCalledTimes(2));
  expect(vi.mocked(loadRecentByChannel).mock.lastCall?.[1]).toEqual([quay]);
  endReading();
  await vi.waitFor(() => expect(shown.at(-1)).toEqual(['ahoy']));
});

test('a channel keeps its messages while another one is added to the list', async () => {
  stored.set(quay, [ahoy]);
  show(quay);
  await vi.waitFor(() => expect(shown.at(-1)).toEqual(['ahoy']));
  shown = [];
  show(pier, quay);
  await vi.waitFor(() => expect(loadRecentByChannel).toHaveBeenCalledTimes(2));
  endReading();
  await vi.waitFor(() => expect(client.isFetching()).toBe(0));
  expect(new Set(shown.map(String))).toEqual(new Set(['ahoy']));
});

test('constant changes in all channels do not cause constant reads', async () => {
  stored.set(quay, [ahoy]);
  show(quay);
  await vi.waitFor(() => expect(shown.at(-1)).toEqual(['ahoy']));
  vi.mocked(loadRecentByChannel).mockClear();
  vi.mocked(loadRecentByChannel).mockImplementation(async () => {
    await sleep(200);
    return new Map([[quay, [ahoy]]]);
  });
  for (let count = 0; count < 30; count++) {
    announceWireScopes([channelScope(quay)]);
    await sleep(50);
  }
  expect(vi.mocked(loadRecentByChannel).mock.calls.length).toBeLessThan(4);
});
