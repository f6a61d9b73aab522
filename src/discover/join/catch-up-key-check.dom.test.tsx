import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { AdminDevice, userOf } from '#src/community/admin/admin-device.fixture.ts';
import { createChannel } from '#src/community/admin/channels/create-channel.ts';
import { presentBundle } from '#src/community/admin/invites/present-bundle.ts';
import { entryFromInviteBundle } from '#src/community/admin/join/invite-entry.ts';
import { setOverwrite } from '#src/community/admin/roles/edits/ranked-edits.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import type { CommunityListQueryData } from '#src/community/sync/list/types.ts';
import { CatchUpKeyCheck } from './catch-up-key-check.tsx';

test('a member who has got a role takes up the key that the owner sends, and nothing else of the invite', async () => {
  const device = await AdminDevice.open();
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('WebSocket', device.socketClass);
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here happens by itself
  const friend = newMember();
  signIn(friend);
  await device.found();
  const { channelIdHex } = await createChannel(device.access(), { name: 'council', isPrivate: true });
  const target = { kind: 'member', id: friend.pubkey } as const;
  await setOverwrite(device.access(), { scope: channelIdHex, target, allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n });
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
  };
  const close = showScreen(<CatchUpKeyCheck invite={invite} />, queryClient);
  const held = () =>
    queryClient.getQueryData<CommunityListQueryData>(communityListKey(friend.pubkey))?.list.entries[0]?.current;
  await vi.waitFor(() => expect(held()?.channels).toMatchObject([{ id: channelIdHex, name: 'council' }]));
  expect(held()).toMatchObject({ name: 'Harbour', relays: entry.current.relays });
  close();
  vi.unstubAllGlobals();
  await device.close();
});
