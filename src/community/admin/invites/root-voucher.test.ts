import 'fake-indexeddb/auto';
import { expect, onTestFinished, test } from 'vitest';
import { isRootVouched } from '#src/community/protocol/fold/root-voucher.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { AdminDevice, userOf } from '../admin-device.fixture.ts';
import { readInviteEntries } from '../join/pre-join-checks.ts';
import { vouchInTurn } from './root-voucher.tsx';

test('vouchInTurn signs an unsigned root once, and only an authorised signature counts', async () => {
  const device = await AdminDevice.open();
  onTestFinished(() => device.close());
  await device.foundWithoutRanks();
  const isVouched = async () => {
    const { editions, state } = await readInviteEntries(device.pool, device.community);
    return isRootVouched(editions, state, device.community);
  };
  const vouch = async (user = device.user) =>
    vouchInTurn(device.access(user), await device.state(), new AbortController().signal, async () => {});
  expect(await isVouched()).toBe(false);
  await vouch(userOf(newMember()));
  expect(await isVouched()).toBe(false);
  await vouch();
  expect(await isVouched()).toBe(true);
  const count = device.relays[0].events.length;
  await vouch();
  expect(device.relays[0].events).toHaveLength(count);
});
