import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import { nowMs, sleep } from '#src/core/clock.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { type AdminDevice, userOf } from '#src/community/admin/admin-device.fixture.ts';
import { publishGuestbookEntry } from '#src/community/admin/guestbook/publish-guestbook-entry.ts';
import { presentBundle } from '#src/community/admin/invites/present-bundle.ts';
import { entryFromInviteBundle } from '#src/community/admin/join/invite-entry.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import type { CommunityListQueryData } from '#src/community/sync/list/types.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { buriedAnnouncement, deletedAnnouncement } from '#src/community/sync/rekey/deleted-announcement.fixture.ts';
import { useSelfRemove } from './use-self-remove.ts';

/** The member opens the community after the owner has kicked them. `beforeOpening` can change what the device finds. */
async function openAfterKick(beforeOpening?: (device: AdminDevice) => void) {
  const member = newMember();
  const device = await openSignedInDevice({ member });
  const { community, pool, urls: relays, user: owner } = device;
  const queryClient = new QueryClient();
  const [joinedMs, kickedMs] = [nowMs() - 60_000, nowMs() - 30_000];
  const entry = entryFromInviteBundle(presentBundle(device.access(), await device.state()));
  const access = { pool, queryClient, relays, user: userOf(member) };
  await mutateCommunityList(access, { type: 'add', entry: { ...entry, added_at: joinedMs } });
  await publishGuestbookEntry(pool, community, owner, { type: 'kick', target: member.pubkey, ms: kickedMs });
  beforeOpening?.(device);

  const onRemoved = vi.fn<() => void>();
  const Page = () => {
    useSelfRemove(useCommunity(community.idHex), onRemoved);
    return null;
  };
  onTestFinished(showScreen(<Page />, queryClient));
  return { communityId: community.idHex, kickedMs, member, onRemoved, queryClient };
}

test('useSelfRemove removes a kicked member with the date of the kick', async () => {
  const { communityId, kickedMs, member, onRemoved, queryClient } = await openAfterKick();
  await vi.waitFor(() => expect(onRemoved).toHaveBeenCalled(), 5_000);
  const { list } = queryClient.getQueryData<CommunityListQueryData>(communityListKey(member.pubkey))!;
  expect(list.tombstones).toEqual([{ community_id: communityId, removed_at: kickedMs, removed_by: 'kick' }]);
});

test.each<[string, (device: AdminDevice) => void]>([
  [
    'the device is still checking for new keys',
    ({ community, relays }) => relays.forEach((relay) => relay.add(...buriedAnnouncement(community))),
  ],
  [
    'the announcement of new keys was deleted',
    ({ community, relays }) => relays[1].add(deletedAnnouncement(community)),
  ],
])('useSelfRemove ignores a kick that a locked-out moderator may have written: %s', async (_, hideNewKeys) => {
  const { onRemoved } = await openAfterKick(hideNewKeys);
  await sleep(1_500);
  expect(onRemoved).not.toHaveBeenCalled();
});
