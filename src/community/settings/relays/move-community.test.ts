import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { AdminDevice } from '#src/community/admin/admin-device.fixture.ts';
import { createChannel } from '#src/community/admin/channels/create-channel.ts';
import { pulseWriteKey } from '#src/community/features/pulse/records/pulse-record.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { foldControlPlaneExhaustive } from '#src/community/sync/control/fold-whole-control.ts';
import { forgetControlFloors, relaysWithFewEntries } from '#src/community/sync/control/planes/plane-floors.ts';
import { readControlPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { communityStore } from '#src/community/sync/store/community-store.ts';
import { type RelayScript, startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { shortenWaits, wrapMessages, wrapText } from './channel-wraps.fixture.ts';
import { mirrorParts } from './mirror-parts.ts';
import { FewRefusedError, moveCommunity } from './move-community.ts';

const NOW = nowSeconds();
let device: AdminDevice;
let channels: readonly CommunityChannel[];

beforeEach(async () => {
  shortenWaits();
  vi.stubGlobal('WebSocket', WebSocket);
  device = await AdminDevice.open();
  onTestFinished(device.pool.watch());
  await device.found();
  await createChannel(device.access(), { name: 'general' });
  await createChannel(device.access(), { name: 'staff', isPrivate: true });
  channels = buildCommunityChannelList(device.community, await device.state());
});
afterEach(async () => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  await device.close();
});

async function openRelay(script: RelayScript = {}): Promise<TestRelay> {
  const relay = await startTestRelay(script);
  onTestFinished(() => relay.close());
  return relay;
}

const messages = (channel: CommunityChannel, seconds: readonly number[]) => wrapMessages(channel, device.user, seconds);
const moveTo = (...relays: readonly TestRelay[]) =>
  moveCommunity(device.access(), { relays: normalizeRelayList(relays.map(({ url }) => url)) });
const idsOn = (relay: TestRelay) => relay.events.filter(({ kind }) => kind === STREAM_WRAP_KIND).map(({ id }) => id);

test('all events move although one old relay is down and the others limit events', async () => {
  const [dead, old] = device.relays;
  // Fifteen messages per second, on a relay that returns at most twenty.
  const seconds = Array.from({ length: 90 }, (_, index) => NOW - 100 - Math.floor(index / 15));
  for (const channel of channels) old.add(...(await messages(channel, seconds)));
  const statistics = { current: { group: pulseWriteKey(device.community, 'day') } } as CommunityChannel;
  old.add(wrapText(statistics, 'who was there', NOW - 50));
  dead.script({ down: true });
  old.script({ maxEvents: 20 });
  const next = await openRelay({ login: 'streams', pace: { events: 100, ms: 200 } });
  const before = idsOn(old);
  expect(before.length).toBeGreaterThan(180);

  // `next` shows the community's entries only to staff.
  const open = await openRelay();
  expect(await moveTo(next, open)).toBe('');
  expect(idsOn(next)).toEqual(expect.arrayContaining(before));
  const read = await foldControlPlaneExhaustive(device.pool, {
    ...device.community,
    relays: normalizeRelayList([next.url]),
  });
  expect(read?.folded.metadata?.relays).toEqual(normalizeRelayList([next.url, open.url]));
}, 40_000);

test.each<[string, RelayScript, RelayScript, string]>([
  ['the new relay refuses all events', {}, { refuseEvents: 'blocked: members only' }, 'No relay of the new list'],
  ['the new relay stores nothing', {}, { forget: true }, 'No relay of the new list'],
  ['the new relay is down', {}, { down: true }, 'No relay of the new list'],
  ['the new relay hides the channels from members', {}, { login: 'streams' }, 'Only staff can see'],
  ['no old relay can be read', { closeRequests: 'error: busy' }, {}, "None of this community's relays"],
])(
  'the community keeps its relays if %s',
  async (_, old, script, reason) => {
    const { relays } = device.community;
    for (const relay of device.relays) relay.script(old);
    await expect(moveTo(await openRelay(script))).rejects.toThrow(reason);
    for (const relay of device.relays) relay.script();
    expect((await device.state()).metadata?.relays).toEqual(relays);
  },
  15_000,
);

test('a kept relay receives its missing events, and an unreadable event does not stop the move', async () => {
  const [left, kept] = device.relays;
  const [message] = await messages(channels[0]!, [NOW - 50]);
  const junk = wrapText(channels[0]!, 'no message', NOW - 60);
  left.add(message!, junk);
  kept.script({ refuseEvents: ({ id }) => (id === message!.id ? undefined : 'invalid: not here') });
  const closed = await openRelay({ refuseEvents: 'blocked: members only' });
  const refusals = await moveTo(kept, closed);
  expect(refusals).toMatch(/^localhost:\d+ refused 1 of (\d+) events; localhost:\d+ refused \1 of \1 events$/);
  expect(idsOn(kept)).toContain(message!.id);
  expect((await device.state()).metadata?.relays).toEqual(normalizeRelayList([kept.url, closed.url]));
});

test('saving the same relays restores the events that one of them has lost', async () => {
  const [kept, emptied] = device.relays;
  const [message, refused] = await messages(channels[0]!, [NOW - 50, NOW - 60]);
  kept.add(message!, refused!);
  emptied.clear();
  const find = async () => {
    await forgetControlFloors(device.community);
    await readControlPlane(device.pool, device.community);
    return relaysWithFewEntries(device.community);
  };
  expect(await find()).toEqual(normalizeRelayList([emptied.url]));

  emptied.script({ refuseEvents: ({ id }) => (id === refused!.id ? 'invalid: not here' : undefined) });
  const phases = new Set<string>();
  const refusals = await moveCommunity(device.access(), {
    relays: device.community.relays,
    onProgress: ({ phase }) => phases.add(phase),
  });
  expect([refusals, [...phases]]).toEqual([expect.stringMatching(/ refused 1 of \d+ events$/), ['fetch', 'publish']]);
  expect(new Set([...idsOn(emptied), refused!.id])).toEqual(new Set(idsOn(kept)));
  expect(await find()).toEqual([]);
});

test('a change of keys during the move also reaches the new relay', async () => {
  const [old] = device.relays;
  let change: Promise<unknown> | undefined;
  const changeKeys = async () => {
    await device.changeRoot();
    await createChannel(device.access(), { name: 'harbour' });
  };
  const next = await openRelay({ holdRequests: () => (change ??= changeKeys()) });
  await moveTo(next);
  expect(idsOn(next)).toEqual(expect.arrayContaining(idsOn(old)));
  const there = { ...device.community, relays: normalizeRelayList([next.url]) };
  const read = await foldControlPlaneExhaustive(device.pool, there);
  expect(read?.folded.metadata?.relays).toEqual(there.relays);
  expect([...read!.folded.channels.values()].map(({ name }) => name)).toContain('harbour');
});

test('the move fails if each new relay refuses a different message', async () => {
  const [old] = device.relays;
  const [first, second] = await messages(channels[0]!, [NOW - 30 * 86_400, NOW]);
  old.add(first!);
  const refusing = (refused: NostrEvent) => ({
    refuseEvents: ({ id }: NostrEvent) => (id === refused.id ? 'invalid: too long' : undefined),
  });
  const targets = [await openRelay(refusing(first!)), await openRelay(refusing(second!))] as const;
  const relays = normalizeRelayList(targets.map(({ url }) => url));
  // By the time the first message is sent, its channel has been read.
  const onProgress = () => {
    if (idsOn(targets[1]).includes(first!.id) && !idsOn(old).includes(second!.id)) old.add(second!);
  };
  await expect(moveCommunity(device.access(), { relays, onProgress })).rejects.toThrow('No relay of the new list');
});

test('a message that all new relays refuse stops the move until it is deleted', async () => {
  const channel = channels[0]!;
  const [message] = await messages(channel, [NOW - 50]);
  device.relays[0].add(message!);
  const next = await openRelay({ refuseEvents: ({ id }) => (id === message!.id ? 'invalid: too long' : undefined) });
  await expect(moveTo(next)).rejects.toThrow('No relay of the new list');

  const [row] = await openChatBatch([message!], channel, { remember: false });
  const tags = [
    ['e', row!.rumorId],
    ['channel', channel.idHex],
  ];
  const deletion = { id: message!.id, pubkey: device.user.pubkey, kind: 5, tags, content: '', created_at: NOW };
  await communityStore(device.community.idHex).event(deletion);
  expect(await moveTo(next)).toContain('refused 1 of');
});

test('refused statistics do not stop a move, and other refused events only until the user agrees', async () => {
  const { community } = device;
  const [old] = device.relays;
  const statistics = pulseWriteKey(community, 'day');
  old.add(wrapText({ current: { group: statistics } } as CommunityChannel, 'junk', NOW - 25 * 365 * 86_400));
  const next = await openRelay({
    refuseEvents: ({ pubkey }) => (pubkey === statistics.pk ? 'invalid: too old' : undefined),
  });
  expect(await moveTo(next)).toContain('refused 1 of');

  const guestbook = currentGuestbookStreamKey(community).pk;
  expect(old.events.some(({ pubkey }) => pubkey === guestbook)).toBe(true);
  const strict = await openRelay({
    refuseEvents: ({ pubkey }) => (pubkey === guestbook ? 'invalid: not here' : undefined),
  });
  await expect(moveTo(strict)).rejects.toThrow(FewRefusedError);
  const relays = normalizeRelayList([strict.url]);
  await moveCommunity(device.access(), { relays, isWithoutFew: true });
  expect((await device.state()).metadata?.relays).toEqual(relays);
});

test('a private channel with a huge epoch number does not block the move', async () => {
  const { community } = device;
  const privateChannels = community.privateChannels.map((channel) => ({ ...channel, epoch: 1n << 60n }));
  const parts = mirrorParts({ ...community, privateChannels }, await device.state());
  expect(privateChannels).not.toEqual([]);
  expect(await parts.next()).toMatchObject({ done: false });
});
