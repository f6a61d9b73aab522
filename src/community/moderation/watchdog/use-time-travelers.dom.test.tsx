import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { deviceSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { ChannelFixture, newMember } from '#src/community/sync/channel.fixture.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { timeTravelerRank } from './time-traveler-texts.ts';
import { useTimeTravelers } from './use-time-travelers.ts';

test('useTimeTravelers finds members with messages dated ahead, also while the channels change', async () => {
  const general = new ChannelFixture();
  const [mallory, ana, banned] = [newMember(), newMember(), newMember()];
  const page = {
    community: { idHex: general.communityIdHex },
    channels: [{ idHex: general.idHex }],
    me: newMember().pubkey,
    members: [mallory.pubkey, ana.pubkey],
  } as unknown as CommunityPage;
  let found: string[][] = [];
  let counts: number[] = [];
  function Found() {
    found = useTimeTravelers().map(({ aheadMs, author }) => [author, timeTravelerRank(aheadMs)]);
    counts.push(found.length);
    return null;
  }
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here is triggered by subscriptions
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  markBootSettled();
  const root = createRoot(document.createElement('div'));
  const client = new QueryClient();
  const show = (shown: CommunityPage) =>
    root.render(
      <QueryClientProvider client={client}>
        <CommunityPageContext value={shown}>
          <Found />
        </CommunityPageContext>
      </QueryClientProvider>,
    );
  show(page);
  const write = async (from: typeof ana, content: string, aheadSecs: number) =>
    ingestChannelMessages(general.communityIdHex, [
      await general.row(content, { from, at: deviceSeconds() + aheadSecs }),
    ]);
  await write(ana, 'hello', 0);
  await write(banned, 'see you in ten years', 10 * 365 * 86_400);
  await write(ana, 'is it five already?', 300);
  await vi.waitFor(() => expect(found).toHaveLength(1));
  await write(mallory, 'first!', 3 * 86_400);
  await vi.waitFor(() =>
    expect(found).toEqual([
      [mallory.pubkey, 'Certified time traveler'],
      [ana.pubkey, 'Slightly ahead of schedule'],
    ]),
  );

  counts = [];
  show({ ...page, channels: [{ idHex: new ChannelFixture().idHex }, ...page.channels] as CommunityPage['channels'] });
  await vi.waitFor(() => expect(client.getQueryCache().findAll({ type: 'inactive' })).toHaveLength(1));
  await vi.waitFor(() => expect(client.isFetching()).toBe(0));
  expect(new Set(counts)).toEqual(new Set([2]));

  // The device's clock was wrong, not the members' clocks.
  setClockOffset(4 * 86_400_000);
  await vi.waitFor(() => expect(found).toEqual([]));
  resetClockOffset();
  root.unmount();
  vi.unstubAllGlobals();
});
