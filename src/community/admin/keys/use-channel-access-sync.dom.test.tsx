import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { AppContext } from '#src/core/config/app-context.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import type { KeyAccess } from '#src/community/sync/rekey/types.ts';
import { useChannelAccessSync } from './use-channel-access-sync.ts';

const { community } = freshCommunity('Harbour', newMember().pubkey, []);
const den = 'd1'.repeat(32);
vi.mock('./use-key-access.ts', () => ({ useKeyAccess: () => ({ user: {}, changeList: async () => {} }) }));
vi.mock('#src/community/sync/control/use-control-state.ts', () => ({ useControlState: () => ({ data: {} }) }));
vi.mock('#src/community/sync/rekey/adopt-delivered-keys.ts', () => ({
  channelsWithoutKey: () => [den],
  adoptDeliveredKeys: async ({ changeList }: KeyAccess, { idHex }: typeof community) => {
    const channels = [{ id: den, epoch: 1, name: 'den' }];
    await changeList({ type: 'refresh-channels', communityId: idHex, channels, upsert: true });
    return 1;
  },
}));

function Duties() {
  useChannelAccessSync(community);
  return null;
}

test('useChannelAccessSync subscribes the user to a private channel that becomes accessible', async () => {
  const settings = settingsOf();
  const root = createRoot(document.createElement('div'));
  act(() =>
    root.render(
      <AppContext value={settings}>
        <QueryClientProvider client={new QueryClient()}>
          <Duties />
        </QueryClientProvider>
      </AppContext>,
    ),
  );
  const followed = () => settings.getConfig().topicSubscriptions;
  await act(() => vi.waitFor(() => expect(followed()).toEqual([`${CONFIGURED_COMMUNITY_ID}:${den}`])));
  act(() => root.unmount());
});
