import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { checkDissolved } from '#src/community/sync/control/check-dissolved.ts';
import { AdminDevice, userOf } from './admin-device.fixture.ts';
import { createChannel } from './channels/create-channel.ts';
import { dissolveCommunity } from './dissolve-community.ts';

let device: AdminDevice;
beforeEach(async () => {
  device = await AdminDevice.open();
  await device.found();
});
afterEach(() => device.close());

test('the owner ends the community for everyone, and what belongs to it goes after that', async () => {
  const access = device.access();
  const { idHex: communityId, owner, relays } = access.community;
  await expect(dissolveCommunity(device.access(userOf(newMember())))).rejects.toThrow('Only the owner');
  const retire = vi.fn<() => Promise<void>>(async () => {
    expect(await checkDissolved(device.pool, { communityId, owner, relays })).toBeDefined();
    throw new Error('some links are left');
  });
  for (const relay of device.relays) relay.script({ refuseEvents: 'error: busy' });
  await expect(dissolveCommunity(access, { retire })).rejects.toThrow('No relay accepted the dissolution.');
  expect(retire).not.toHaveBeenCalled();

  for (const relay of device.relays) relay.script();
  // Nor does a list that can't be written turn it into a failure.
  const changeList = () => Promise.reject(new Error('no relay answered'));
  await dissolveCommunity({ ...access, changeList }, { retire });
  expect(retire).toHaveBeenCalledOnce();
  await expect(createChannel(access, { name: 'late' })).rejects.toThrow('has been dissolved');
});
