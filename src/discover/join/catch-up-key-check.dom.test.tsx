import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { sleep } from '#src/core/clock.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { userOf } from '#src/community/admin/admin-device.fixture.ts';
import { createChannel } from '#src/community/admin/channels/create-channel.ts';
import { presentBundle } from '#src/community/admin/invites/present-bundle.ts';
import { getCatchUpJudgement } from '#src/community/admin/invites/received/catch-up-judgements.ts';
import { entryFromInviteBundle } from '#src/community/admin/join/invite-entry.ts';
import { setMemberRoles } from '#src/community/admin/roles/edits/member-roles.ts';
import { createRole, setOverwrite } from '#src/community/admin/roles/edits/ranked-edits.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { COMMUNITY_LIST_FRAGMENT_KIND } from '#src/community/sync/list/list-access.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import type { CommunityListQueryData } from '#src/community/sync/list/types.ts';
import { deletedAnnouncement } from '#src/community/sync/rekey/deleted-announcement.fixture.ts';
import { CatchUpKeyCheck } from './catch-up-key-check.tsx';

test('CatchUpKeyCheck adopts only the channel key of the owner’s invite, and no banned member’s key', async () => {
  const friend = newMember();
  const device = await openSignedInDevice({ member: friend });
  const { channelIdHex } = await createChannel(device.access(), { name: 'council', isPrivate: true });
  const target = { kind: 'member', id: friend.pubkey } as const;
  await setOverwrite(device.access(), { scope: channelIdHex, target, allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n });
  const mate = newMember();
  const role = { name: 'Mate', permissions: PERMISSIONS.MANAGE_CHANNELS, color: 0 };
  const roleId = await createRole(device.access(), role);
  await setMemberRoles(device.access(), { member: mate.pubkey, change: () => [roleId] });
  const state = await device.state();
  const bundle = presentBundle(device.access(), state, { channels: device.community.privateChannels });

  const queryClient = new QueryClient();
  const entry = entryFromInviteBundle({ ...bundle, channels: [] });
  const access = { pool: device.pool, queryClient, relays: device.urls, user: userOf(friend) };
  await mutateCommunityList(access, { type: 'add', entry });
  const invite = {
    wrapId: 'wrap',
    sender: device.user.pubkey,
    receivedAt: 1,
    bundle: { ...bundle, relays: ['wss://elsewhere.example'], name: 'Elsewhere' },
    communityId: bundle.community_id as CommunityId,
    name: 'Elsewhere',
    catchUp: true,
    isRequest: false,
  };
  const held = () =>
    queryClient.getQueryData<CommunityListQueryData>(communityListKey(friend.pubkey))?.list.entries[0]?.current;

  // From a member who was banned while this device was offline, and still has the keys to reach others.
  const channels = bundle.channels
    .filter(({ id }) => id === channelIdHex)
    .map((channel) => ({ ...channel, epoch: channel.epoch + 1, key: 'e1'.repeat(32) }));
  const forged = { ...invite, wrapId: 'forged', sender: mate.pubkey, bundle: { ...bundle, channels } };
  let close = showScreen(<CatchUpKeyCheck invite={forged} />, queryClient);
  // People who were locked out have relays delete their ban and the new keys.
  for (const relay of device.relays) relay.add(deletedAnnouncement(device.community));
  await vi.waitFor(() => expect(getCatchUpJudgement('forged')?.verdict).toBe('adopt'));
  const isAsked = ([type, , filter]: readonly unknown[]) =>
    type === 'REQ' && (filter as NostrFilter).kinds?.includes(DELETION_KIND) === true;
  await vi.waitFor(() => expect(device.relays.every(({ received }) => received.some(isAsked))).toBe(true), 5_000);
  await sleep(500);
  expect(held()?.channels).toEqual([]);
  close();

  const { id } = device.community;
  const fields = nextEditionFields(state, id, device.owner.pubkey, banListEntityId(id));
  await device.writeByHand(device.owner, buildBanListEdition(id, [mate.pubkey], fields));
  close = showScreen(<CatchUpKeyCheck invite={forged} />, queryClient);
  await vi.waitFor(() => expect(getCatchUpJudgement('forged')?.verdict).toBe('sender-banned'));
  expect(held()?.channels).toEqual([]);
  close();

  // The relays refuse to return the account's list for a while.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const refuse = vi.fn<(filters: readonly NostrFilter[]) => string | undefined>(([filter]) =>
    filter?.kinds?.includes(COMMUNITY_LIST_FRAGMENT_KIND) ? 'error: busy' : undefined,
  );
  for (const relay of device.relays) relay.script({ closeRequests: refuse });
  close = showScreen(<CatchUpKeyCheck invite={invite} />, queryClient);
  await vi.waitFor(() => expect(refuse).toHaveReturnedWith('error: busy'), 5_000);
  for (const relay of device.relays) relay.script();
  await vi.waitFor(() => {
    vi.advanceTimersByTime(60_000);
    expect(held()?.channels).toMatchObject([{ id: channelIdHex, name: 'council' }]);
  });
  expect(held()).toMatchObject({ name: 'Harbour', relays: entry.current.relays });
  close();
});
