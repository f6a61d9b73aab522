import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { buildMetadataEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/protocol/editions/next-edition.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { AdminDevice } from '../admin-device.fixture.ts';
import { updateCommunityMetadata } from './update-community-metadata.ts';
import { useFollowRelays } from './use-follow-relays.ts';

const me = newMember();
let device: AdminDevice;
beforeEach(async () => {
  device = await AdminDevice.open(me);
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('WebSocket', device.socketClass);
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here happens by itself
  signIn(me);
  await device.found();
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await device.close();
});

/** `relays`: all that the account has had for the community since; `chosen`: those that the community names. */
function openCommunity() {
  const { idHex } = device.community;
  const seen = { relays: new Set<string>(), chosen: '' };
  function CommunityScreen(): null {
    const community = useCommunity(idHex);
    useFollowRelays(community);
    seen.chosen = useControlState(community).data?.metadata?.relays.join() ?? '';
    if (community) seen.relays.add(community.relays.join());
    return null;
  }
  const close = showScreen(
    <AppContext value={settingsOf({ appRelays: device.urls })}>
      <CommunityScreen />
    </AppContext>,
    device.queryClient,
  );
  return { seen, close };
}

test('members follow their community to other relays', async () => {
  const both = device.urls.join();
  const next = device.urls[1]!;
  const { close, seen } = openCommunity();
  await vi.waitFor(() => expect([...seen.relays]).toEqual([both]));
  await updateCommunityMetadata(device.access(), { relays: [next] });
  await vi.waitFor(() => expect([...seen.relays]).toEqual([both, next]));
  close();
});

test('a device that has not heard of the move yet does not take the others back', async () => {
  const next = device.urls[1]!;
  const { id, idHex } = device.community;
  const fields = nextEditionFields(await device.state(), id, me.pubkey, idHex);
  await device.writeByHand(me, buildMetadataEdition(id, { name: 'Harbour', relays: [next] }, fields));
  await device.changeList({ type: 'refresh-relays', communityId: idHex, relays: [next] });
  const { close, seen } = openCommunity();
  await vi.waitFor(() => expect(seen.chosen).toBe(next));
  expect([...seen.relays]).toEqual([next]);
  close();
});
