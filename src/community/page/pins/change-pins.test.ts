import 'fake-indexeddb/auto';
import { beforeEach, expect, test } from 'vitest';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { CHAT_MESSAGE_KIND, DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { AdminDevice } from '#src/community/admin/admin-device.fixture.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { CHANNEL_EDIT_KIND, ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { CommunityChannel, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { pinMessage, refreshPins, resealPins, unpinMessage } from './change-pins.ts';
import { findPinChanges, readChannelPins } from './proof/channel-pins.ts';

let device: AdminDevice;
let channel: CommunityChannel;

beforeEach(async () => {
  device = await AdminDevice.open();
  await device.found();
  channel = buildCommunityChannelList(device.community, await device.state())[0]!;
  return () => device.close();
});

/** Publishes a message. The device stores it without its signature. */
async function write(content: string, kind = CHAT_MESSAGE_KIND, tags: string[][] = [], ms = nowMs()) {
  const { epoch, group } = channel.current;
  const allTags = [...channelBindingTags(channel.idHex, epoch), ...tags];
  const rumor = buildStreamRumor({ kind, content, tags: allTags, pubkey: device.user.pubkey, ms });
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, group, device.user.signer);
  const wrap = await wrapStreamSeal(seal, group as typeof group & { sk: Uint8Array }, nowSeconds());
  for (const relay of device.relays) relay.add(wrap);
  const { seal: _, wrapId: __, ...row } = openStreamRumor(wrap, group);
  return row as OpenedRumorRow;
}

/** The pins as seen by anyone who reads the relays. */
const seen = async () => readChannelPins(await device.state(), device.community.id, channel);
const textsSeen = async () => (await seen()).pins.map(({ content }) => content);

test('two messages pinned concurrently are both kept', async () => {
  const [first, second] = [await write('first', undefined, [], nowMs() - 1_000), await write('second')];
  await Promise.all([first, second].map((row) => pinMessage(device.access(), { channel, row })));
  expect(await seen()).toMatchObject({ isBlocked: false, pins: [{ content: 'second' }, { content: 'first' }] });
  await unpinMessage(device.access(), { channel, rumorId: second.rumorId });
  expect(await textsSeen()).toEqual(['first']);
});

test('refreshPins updates a pin to the latest edit of its message', async () => {
  const row = await write('noon');
  await pinMessage(device.access(), { channel, row });
  const edit = await write('one', CHANNEL_EDIT_KIND, [['e', row.rumorId]], nowMs() + 1_000);
  const refresh = async () => {
    const changes = findPinChanges((await seen()).pins, [edit], nowSeconds());
    return refreshPins(device.access(), { channel, changes });
  };
  expect([await refresh(), await refresh()]).toEqual([1, 0]);
  expect(await textsSeen()).toEqual(['one']);
});

test.each([
  ['public', false],
  ['private', true],
])('a full %s pin list still drops deleted messages, and pinMessage rejects a long message', async (_, isPrivate) => {
  channel = { ...channel, isPrivate };
  const long = 'x'.repeat(isPrivate ? 2_500 : 4_000);
  const rows = [
    await write(long, undefined, [], nowMs() - 3_000),
    await write('secret', undefined, [], nowMs() - 2_000),
  ];
  for (const row of rows) await pinMessage(device.access(), { channel, row });
  const pinMore = async () => pinMessage(device.access(), { channel, row: await write(long) });
  let refusal = '';
  while (!refusal)
    refusal = await pinMore().then(
      () => '',
      (error: Error) => error.message,
    );
  expect(refusal).toContain('have no room for such a long message');

  const count = (await seen()).pins.length;
  const edit = await write(`${long}${long}`, CHANNEL_EDIT_KIND, [['e', rows[0]!.rumorId]], nowMs() + 1_000);
  const deletion = await write('', DELETION_KIND, [['e', rows[1]!.rumorId]], nowMs() + 1_000);
  const refresh = async () =>
    refreshPins(device.access(), {
      channel,
      changes: findPinChanges((await seen()).pins, [edit, deletion], nowSeconds()),
    });
  expect([await refresh(), await refresh()]).toEqual([1, 0]);
  const texts = await textsSeen();
  expect([texts.length, texts.includes('secret'), texts.includes(long)]).toEqual([count - 1, false, true]);
});

test('pinMessage rejects a message that is too long for an empty list', async () => {
  const row = await write('x'.repeat(30_000));
  await expect(pinMessage(device.access(), { channel, row })).rejects.toThrow('too long to be pinned');
});

test('resealPins makes the pins of a private channel readable with its new key', async () => {
  const streamOf = (epoch: bigint) => ({ epoch, group: deriveChannelStreamKey(randomKey32(), channel.id, epoch) });
  const [old, current] = [streamOf(0n), streamOf(1n)];
  channel = { ...channel, isPrivate: true, current: old, streams: [old] };
  await pinMessage(device.access(), { channel, row: await write('the key is under the mat') });
  const rotated = { ...channel, current, streams: [current, old] };
  channel = { ...channel, current, streams: [current] };
  expect(await seen()).toMatchObject({ isDark: true, isBlocked: true, pins: [] });
  await resealPins(device.access(), { channel: rotated });
  expect(await textsSeen()).toEqual(['the key is under the mat']);
});
