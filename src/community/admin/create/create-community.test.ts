import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { AdminDevice } from '../admin-device.fixture.ts';
import { createCommunity, type NewCommunityInput } from './create-community.ts';

let device: AdminDevice;
beforeEach(async () => {
  device = await AdminDevice.open();
});
afterEach(() => device.close());

test('a new community has ranked roles, a public and a private channel, and its owner as member', async () => {
  await device.found('  Harbour ');
  const state = await device.state();
  expect(state).toMatchObject({ rankedRoster: true, metadata: { name: 'Harbour', message_expiration: 2_592_000 } });
  const channels = buildCommunityChannelList(device.community, state);
  expect(channels.map(({ isPrivate, name }) => [name, isPrivate])).toEqual([
    ['general', false],
    ['private', true],
  ]);
  const guestbook = currentGuestbookStreamKey(device.community);
  await vi.waitFor(() => expect(device.relays[0].events.map(({ pubkey }) => pubkey)).toContain(guestbook.pk));
});

test.each<[string, Partial<NewCommunityInput>, object]>([
  ['messages that never expire', { messageExpirationSecs: 0.5 }, {}],
  ['a message lifetime rounded to seconds', { messageExpirationSecs: 60.9 }, { message_expiration: 60 }],
  [
    'only valid HTTPS brokers and no empty description',
    {
      avBrokers: ['http://a.example', 'https://me:pw@b.example', 'https://C.example:443/x'],
      description: ' ',
      messageExpirationSecs: 0,
    },
    { av_brokers: ['https://c.example'] },
  ],
])('a community is founded with %s', async (_, input, expected) => {
  const { communityId } = await createCommunity(device, { name: 'Harbour', relays: device.urls, ...input });
  device.use(communityId);
  expect((await device.state()).metadata).toEqual({ name: 'Harbour', relays: device.urls, ...expected });
});

test.each([
  ['the user is signed out', { user: undefined }, 'Harbour', 'Sign in'],
  ['it has no name', {}, '  ', 'Name your community'],
  ['its name is too long', {}, 'ä'.repeat(33), 'at most 64 bytes'],
])('createCommunity rejects if %s', async (_, change, name, message) => {
  const { changeList, pool, user } = device;
  await expect(createCommunity({ changeList, pool, user, ...change }, { name, relays: device.urls })).rejects.toThrow(
    message,
  );
  expect(device.relays[0].events).toEqual([]);
});
