import 'fake-indexeddb/auto';
import { beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { COMMUNITY_LISTS_KEY } from '#src/core/names/query-keys.ts';
import { buildMetadataEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { buriedAnnouncement, deletedAnnouncement } from '#src/community/sync/rekey/deleted-announcement.fixture.ts';
import type { AdminDevice } from '../admin-device.fixture.ts';
import { openSignedInDevice } from '../signed-in-device.fixture.ts';
import { updateCommunityMetadata } from './update-community-metadata.ts';
import { useFollowRelays } from './use-follow-relays.ts';

const me = newMember();
let device: AdminDevice;
beforeEach(async () => {
  device = await openSignedInDevice({ owner: me });
});

const refuseWraps = (filters: readonly NostrFilter[]) =>
  filters.some(({ kinds }) => kinds?.includes(STREAM_WRAP_KIND)) ? 'error: busy' : undefined;

/** `relays`: all that the account has used for the community since; `chosen`: those that the community names. */
function openCommunity() {
  const { idHex } = device.community;
  const seen = { relays: new Set<string>(), now: '', chosen: '' };
  function CommunityScreen(): null {
    const community = useCommunity(idHex);
    useFollowRelays(community);
    seen.chosen = useControlState(community).data?.metadata?.relays.join() ?? '';
    seen.now = community?.relays.join() ?? '';
    if (seen.now) seen.relays.add(seen.now);
    return null;
  }
  const release = showScreen(
    <AppContext value={settingsOf({ appRelays: device.urls })}>
      <CommunityScreen />
    </AppContext>,
    device.queryClient,
  );
  // Waits, because a later write would affect the next test, which uses the same account.
  const close = async () => {
    await listIsStored();
    release();
  };
  return { seen, close };
}

/** The screen shows the change before it is stored. */
function listIsStored(): Promise<void> {
  const { queryClient } = device;
  const busyWithList = () => queryClient.isMutating() + queryClient.isFetching({ queryKey: COMMUNITY_LISTS_KEY });
  return vi.waitFor(() => expect(busyWithList()).toBe(0));
}

test('members follow a community to its new relays', async () => {
  const both = device.urls.join();
  const next = device.urls[1]!;
  const { close, seen } = openCommunity();
  await vi.waitFor(() => expect([...seen.relays]).toEqual([both]));
  await updateCommunityMetadata(device.access(), { relays: [next] });
  await vi.waitFor(() => expect([...seen.relays]).toEqual([both, next]));
  await close();
});

test('members also keep the former relays if an announcement of new keys was deleted there', async () => {
  const [former, next] = device.urls as [RelayUrl, RelayUrl];
  const { idHex } = device.community;
  device.relays[0].add(deletedAnnouncement(device.community));
  await updateCommunityMetadata(device.access(), { relays: [next] });
  await device.changeList({ type: 'refresh-relays', communityId: idHex, relays: [former] });
  const { close, seen } = openCommunity();
  await vi.waitFor(() => expect([...seen.relays]).toEqual([former, `${former},${next}`]), 3_000);
  await close();
});

test('a change of relays is not followed while announcements of new keys are still being checked', async () => {
  const [former, next] = device.urls as [RelayUrl, RelayUrl];
  for (const relay of device.relays) relay.add(...buriedAnnouncement(device.community));
  await updateCommunityMetadata(device.access(), { relays: [next] });
  await device.changeList({ type: 'refresh-relays', communityId: device.community.idHex, relays: [former] });
  const { close, seen } = openCommunity();
  await vi.waitFor(() => expect(seen.chosen).toBe(next), 3_000);
  await sleep(1_500);
  expect([...seen.relays]).toEqual([former]);
  await close();
});

test.each([
  ['can read the new relay', () => undefined],
  ['can read only the former relay', refuseWraps],
])('a device that has not loaded a change of relays and %s does not revert it', async (_, closeRequests) => {
  const next = device.urls[1]!;
  const { id, idHex } = device.community;
  const fields = nextEditionFields(await device.state(), id, me.pubkey, idHex);
  await device.writeByHand(me, buildMetadataEdition(id, { name: 'Harbour', relays: [next] }, fields));
  await device.changeList({ type: 'refresh-relays', communityId: idHex, relays: [next] });
  device.relays[1].script({ closeRequests });
  const { close, seen } = openCommunity();
  await vi.waitFor(() => expect(seen.chosen).toBe(next), 3_000);
  expect([...seen.relays]).toEqual([next]);
  await close();
});

test('a device that can read no relay does not change the account’s list', async () => {
  const next = device.urls[1]!;
  await device.changeList({ type: 'refresh-relays', communityId: device.community.idHex, relays: [next] });
  const closeRequests = vi.fn<typeof refuseWraps>(refuseWraps);
  for (const relay of device.relays) relay.script({ closeRequests });
  const { close, seen } = openCommunity();
  const refusals = () => closeRequests.mock.results.filter(({ value }) => value !== undefined).length;
  // Each relay is queried twice.
  await vi.waitFor(() => expect(refusals()).toBeGreaterThanOrEqual(4), 3_000);
  await sleep(300);
  expect([...seen.relays]).toEqual([next]);
  await close();
});

test('a device that cannot read the new relays reverts another device’s change only once', async () => {
  const next = device.urls[1]!;
  const move = { type: 'refresh-relays', communityId: device.community.idHex, relays: [next] } as const;
  await device.changeList(move);
  device.relays[1].script({ closeRequests: refuseWraps });
  const { close, seen } = openCommunity();
  await vi.waitFor(() => expect(seen.now).toBe(device.urls.join()), 3_000);
  await listIsStored();
  await device.changeList(move);
  await device.queryClient.invalidateQueries({ queryKey: COMMUNITY_LISTS_KEY });
  await vi.waitFor(() => expect(seen.now).toBe(next));
  await sleep(1_000);
  expect(seen.now).toBe(next);
  await close();
});
