import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Community } from '#src/community/protocol/types.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { openSignedInDevice } from '../signed-in-device.fixture.ts';
import { usePresenceBeacon } from './community-presence-beacon.tsx';
import { presenceStates, subscribePresenceStates } from './presence-states.ts';

test('members stay online when the account receives a channel key', async () => {
  const device = await openSignedInDevice();
  const communityId = device.community.idHex;
  let shown: Community | undefined;
  function Beacon(): null {
    shown = useCommunity(communityId);
    usePresenceBeacon(shown);
    return null;
  }
  onTestFinished(showScreen(<Beacon />, device.queryClient));
  await vi.waitFor(() => expect(presenceStates().get(device.owner.pubkey)).toBe('online'), 5_000);

  const onChange = vi.fn<() => void>();
  onTestFinished(subscribePresenceStates(onChange));
  const before = shown;
  const cellar = { id: 'ab'.repeat(32), key: 'cd'.repeat(32), epoch: 1, name: 'cellar' };
  await device.changeList({ type: 'refresh-channels', communityId, channels: [cellar], upsert: true });
  await vi.waitFor(() => expect(shown).not.toBe(before));
  expect(onChange).not.toHaveBeenCalled();
});
