import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { presentToasts } from '#src/shell/ui/toasts/toast.ts';
import { createChannel } from '#src/community/admin/channels/create-channel.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { useFileChannels } from './use-file-channels.ts';

test('a toast shows how many channels were moved to a category if some moves failed', async () => {
  const device = await openSignedInDevice({ hasRanks: false });
  const { channelIdHex } = await createChannel(device.access(), { name: 'tides' });
  const missing = 'f'.repeat(64) as ChannelId;
  const titles: unknown[] = [];
  const release = presentToasts({ show: ({ title }) => void titles.push(title), dismiss: () => {} });
  let fileChannels: ReturnType<typeof useFileChannels> | undefined;
  function Screen(): null {
    fileChannels = useFileChannels();
    return null;
  }
  const close = showScreen(
    <CommunityPageContext value={{ community: device.community } as CommunityPage}>
      <Screen />
    </CommunityPageContext>,
    device.queryClient,
  );
  await vi.waitFor(() => expect(fileChannels).toBeDefined());
  await fileChannels!([channelIdHex, missing, channelIdHex], 'Quay');
  await fileChannels!([missing], 'Quay');
  expect(titles).toEqual(['Only moved 1 of 3 channels', "Couldn't move the channels"]);
  close();
  release();
});
