import 'fake-indexeddb/auto';
import { finalizeEvent } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveDissolvedStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { checkDissolved } from '#src/community/sync/control/check-dissolved.ts';
import { findDissolveMarker } from '#src/community/sync/control/find-dissolve-marker.ts';
import { restoreDissolveMarkers } from '#src/community/sync/duties/keep-dissolved.ts';
import type { TestRelay } from '../../../test/network/relay.ts';
import { AdminDevice, userOf } from './admin-device.fixture.ts';
import { createChannel } from './channels/create-channel.ts';
import { dissolveCommunity } from './dissolve-community.ts';

let device: AdminDevice;
beforeEach(async () => {
  device = await AdminDevice.open();
  await device.found();
});
afterEach(() => device.close());

test('only the owner can dissolve a community, and its links are retired only afterwards', async () => {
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
  // A list that can't be updated doesn't make it fail either.
  const changeList = () => Promise.reject(new Error('no relay answered'));
  await dissolveCommunity({ ...access, changeList }, { retire });
  expect(retire).toHaveBeenCalledOnce();
  await expect(createChannel(access, { name: 'late' })).rejects.toThrow('has been dissolved');
});

test('deleted dissolve markers are restored, with a longer delay each time', async () => {
  const { community, ...access } = device.access();
  const { idHex, owner } = community;
  await dissolveCommunity({ ...access, community });
  const { pk, sk } = deriveDissolvedStreamKey(parseHex32(idHex));
  const markersOn = (relay: TestRelay) =>
    relay.events.filter(({ kind, pubkey }) => kind === STREAM_WRAP_KIND && pubkey === pk);
  const deleteAll = () => {
    for (const relay of device.relays) {
      const tags = markersOn(relay).map(({ id }) => ['e', id]);
      relay.add(finalizeEvent({ kind: 5, content: '', tags, created_at: nowSeconds() + 1 }, sk!));
    }
  };
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const waitsMs: number[] = [];
  for (let round = 0; round < 3; round++) {
    deleteAll();
    const dueMs = await restoreDissolveMarkers(device.pool, owner);
    expect(device.relays.flatMap(markersOn)).toEqual([]);
    waitsMs.push(dueMs - Date.now());
    vi.setSystemTime(dueMs);
    await restoreDissolveMarkers(device.pool, owner);
    for (const { url } of device.relays) {
      expect(await findDissolveMarker(device.pool, url, idHex, owner)).toBeDefined();
    }
  }
  // Repeated attempts don't keep the device busy.
  expect(waitsMs.map((ms) => Math.floor(Math.log2(ms / 30_000)))).toEqual([0, 1, 2]);
});
