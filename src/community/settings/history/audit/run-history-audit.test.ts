import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { AdminDevice } from '#src/community/admin/admin-device.fixture.ts';
import { createChannel } from '#src/community/admin/channels/create-channel.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { queryChannelPage } from '#src/community/sync/store/channel-queries.ts';
import { shortenWaits, wrapMessages } from '../../relays/channel-wraps.fixture.ts';
import { hasRelayFailure } from './build-history-audit-report.ts';
import { runHistoryAudit } from './run-history-audit.ts';

const NOW = nowSeconds();
let device: AdminDevice;
let channel: CommunityChannel;
beforeEach(async () => {
  shortenWaits();
  device = await AdminDevice.open();
  await device.found();
  const { channelIdHex } = await createChannel(device.access(), { name: 'general' });
  channel = buildCommunityChannelList(device.community, await device.state()).find(
    ({ idHex }) => idHex === channelIdHex,
  )!;
});
afterEach(async () => {
  vi.restoreAllMocks();
  await device.close();
});

const audit = (sinceMs?: number, signal = new AbortController().signal) =>
  runHistoryAudit(device.pool, device.community, { channels: [channel], sinceMs, signal, onProgress: () => {} });
const storedCount = async () =>
  (await queryChannelPage(device.community.idHex, channel.idHex, { limit: 1_000 })).length;

test('runHistoryAudit reads each relay to its end and stores messages that only one of them has', async () => {
  const [left, right] = device.relays;
  const seconds = Array.from({ length: 70 }, (_, index) => NOW - 60 * index);
  const all = await wrapMessages(channel, device.user, seconds);
  // The relays have overlapping parts of the history.
  left.add(...all.slice(0, 40));
  right.add(...all.slice(30));
  for (const relay of device.relays) relay.script({ maxEvents: 7 });
  const report = await audit();
  expect(await storedCount()).toBe(70);
  expect(report).toMatchObject({ ready: true, totalMessages: 70, warnings: [] });
  expect(hasRelayFailure(report)).toBe(false);
  expect(await audit((NOW - 60 * 9) * 1000)).toMatchObject({ totalMessages: 10 });
});

test('runHistoryAudit reports a relay that is down, and reads it in the next run', async () => {
  const [left, right] = device.relays;
  const [first, second] = await wrapMessages(channel, device.user, [NOW - 10, NOW - 20]);
  left.add(first!);
  right.add(second!);
  right.script({ down: true });
  const report = await audit();
  const relays = device.urls.map((url) => ({ url, failed: url === device.urls[1] }));
  expect(report).toMatchObject({ ready: false, control: { relays, quorum: false }, channels: [{ relays }] });
  expect([hasRelayFailure(report), await storedCount()]).toEqual([true, 1]);
  right.script();
  expect(hasRelayFailure(await audit())).toBe(false);
  expect(await storedCount()).toBe(2);
});

test('runHistoryAudit sends no more requests after an abort', async () => {
  const giving = new AbortController();
  const given = new Promise((resolve) => giving.signal.addEventListener('abort', resolve));
  const asked = vi.fn<() => Promise<unknown>>(() => given);
  for (const relay of device.relays) relay.script({ maxEvents: 1, holdRequests: asked });
  const report = audit(undefined, giving.signal);
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(2));
  giving.abort();
  await expect(report).rejects.toThrow();
  await new Promise((resolve) => setTimeout(resolve, 3_000));
  expect(asked).toHaveBeenCalledTimes(2);
});
