import { bytesToHex } from '@noble/hashes/utils.js';
import { finalizeEvent, getEventHash } from 'nostr-tools/pure';
import { describe, expect, test } from 'vitest';
import { CHAT_MESSAGE_KIND, DELETION_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { payloadKeys } from '#src/core/nostr/nip44.ts';
import { encryptForStream } from '#src/community/protocol/codec/stream-cipher.ts';
import { CHANNEL_EDIT_KIND, ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelStream } from '#src/community/protocol/types.ts';
import { ChannelFixture, newMember } from '#src/community/sync/channel.fixture.ts';
import { findPinChanges, showPins } from './channel-pins.ts';
import { attachPinEdit, buildPinEntry, type SealedRow, verifyPinEntry } from './pin-entry.ts';
import { readPinList, writePinList } from './pin-list.ts';
import type { PinEntry } from './types.ts';

const room = new ChannelFixture();
const { convKey } = room.stream().group;
const verify = (entry: unknown) => verifyPinEntry(entry, room.idHex);

function pinned(row: SealedRow): PinEntry {
  const entry = buildPinEntry(row, convKey);
  if (typeof entry === 'string') throw new Error(entry);
  return entry;
}

describe('a pin', () => {
  test('proves what its author wrote, without the channel key', async () => {
    const row = await room.row('the well is dry', { at: 7 });
    const entry = pinned(row);
    expect(verify(JSON.parse(JSON.stringify(entry)))).toMatchObject({
      rumorId: row.rumorId,
      author: room.member.pubkey,
      content: 'the well is dry',
      ms: 7_000,
      entry,
    });
    expect(entry.wrap).toBe(row.wrapId);
  });

  test('is invalid if any part of it was changed', async () => {
    const [entry, other] = [pinned(await room.row('yes')), pinned(await room.row('no'))];
    const elsewhere = new ChannelFixture();
    const forged = [
      undefined,
      {},
      { ...entry, wrap: 1 },
      { ...entry, keys: entry.keys.toUpperCase() },
      { ...entry, keys: entry.keys.slice(2) },
      { ...entry, keys: other.keys },
      { ...entry, edit: { seal: entry.seal } },
      { ...entry, seal: { ...entry.seal, content: other.seal.content }, keys: other.keys },
      { ...entry, seal: { ...entry.seal, tags: 'none' } },
      buildPinEntry(await elsewhere.row('yes'), elsewhere.stream().group.convKey),
    ];
    expect(forged.map(verify)).toEqual(forged.map(() => undefined));
  });

  test.each([
    ['no-seal', async () => ({ ...(await room.row('a')), seal: undefined })],
    ['pending', async () => ({ ...(await room.row('b')), seal: { ...(await room.seal('b')), sig: '' } })],
    ['bad-payload', () => room.row('c', { epoch: 1n })],
    ['unverifiable', () => room.row('d', { kind: POLL_KIND })],
  ])('cannot be built: %s', async (failure, row) => {
    const { seal, ...rest } = await row();
    expect(buildPinEntry(seal ? { ...rest, seal } : rest, convKey)).toBe(failure);
  });

  test.each([
    ['999', 7_999],
    ['1000', 7_000],
    ['07', 7_000],
  ])('with the ms tag "%s" has the time %i', async (ms, sentMs) => {
    const tags = [...channelBindingTags(room.idHex, 0n), ['ms', ms]];
    const rumor = { kind: CHAT_MESSAGE_KIND, content: '', tags, pubkey: room.member.pubkey, created_at: 7 };
    const content = encryptForStream(convKey, JSON.stringify({ ...rumor, id: getEventHash(rumor) }));
    const seal = finalizeEvent({ kind: ENCRYPTED_SEAL_KIND, content, tags: [], created_at: 7 }, room.member.sk);
    expect(verify({ seal, keys: bytesToHex(payloadKeys(convKey, content)) })?.ms).toBe(sentMs);
  });

  test('includes edits by its author, but not by other members', async () => {
    const row = await room.row('noon', { at: 10 });
    const [entry, stranger] = [pinned(row), newMember()];
    const edit = { kind: CHANNEL_EDIT_KIND, tags: [['e', row.rumorId]] };
    const [own, later] = [await room.row('one', { ...edit, at: 20 }), await room.row('two', { ...edit, at: 30 })];
    const foreign = await room.row('midnight', { ...edit, from: stranger, at: 40 });
    const edited = attachPinEdit(entry, own, convKey);
    expect(verify(edited)).toMatchObject({ content: 'one', edited: { content: 'one', ms: 20_000 } });
    expect(attachPinEdit(entry, foreign, convKey)).toBe(entry);

    const pins = [verify(edited)!];
    expect(findPinChanges(pins, [own], 0).edits.size).toBe(0);
    const changes = findPinChanges(pins, [later, foreign, own], 0);
    expect(showPins(pins, changes)).toMatchObject([{ content: 'two', hasStaleEdit: true }]);
    expect(findPinChanges(pins, [later], 0, undefined, () => false).edits.size).toBe(0);
    const deletion = { kind: DELETION_KIND, tags: edit.tags };
    const deletedBy = async (from = room.member) =>
      showPins(pins, findPinChanges(pins, [await room.row('', { ...deletion, from })], 0)).length;
    expect([await deletedBy(stranger), await deletedBy()]).toEqual([1, 0]);
    const byStaff = await room.row('', { ...deletion, from: stranger });
    const mayDelete = ({ author }: { author: string }) => author === stranger.pubkey;
    expect(showPins(pins, findPinChanges(pins, [byStaff], 0, mayDelete))).toEqual([]);
  });
});

test('a pin disappears when its message expires', async () => {
  const row = await room.row('burn after reading', { at: 10, tags: [['expiration', '40']] });
  const pins = [verify(pinned(row))!];
  const shownAt = (secs: number) => showPins(pins, findPinChanges(pins, [], secs)).length;
  expect([shownAt(39), shownAt(40)]).toEqual([1, 0]);
});

describe('a pin list', () => {
  const streams = room.channel(0n, 2n).streams as ChannelStream[];
  const [old, current] = streams as [ChannelStream, ChannelStream];

  test('of a private channel is unreadable without its key', async () => {
    const entries = [pinned(await room.row('hello'))];
    const content = writePinList(entries, current);
    expect(readPinList(content, { streams })).toEqual({ entries, isDark: false, epoch: 2n });
    expect(readPinList(content, { streams: [old] })).toEqual({ entries: [], isDark: true, epoch: 2n });
    expect(readPinList(writePinList(entries), { streams: [] })).toEqual({ entries, isDark: false });
  });

  test('is unreadable with a key from when the channel was public', () => {
    const ofPublicTime = { ...new ChannelFixture().stream(2n) } as ChannelStream;
    const content = writePinList([], current);
    expect(readPinList(content, { streams: [ofPublicTime], publicUntil: 1 }).isDark).toBe(true);
  });

  test.each([
    ['invalid JSON', 'pins'],
    ['more than 25 entries', JSON.stringify({ entries: Array.from({ length: 26 }, () => ({})) })],
    ['more than 32 KiB', JSON.stringify({ entries: [], note: 'é'.repeat(16_384) })],
    ['an epoch of more than 64 bits', JSON.stringify({ epoch: String(2n ** 64n), sealed: 'x' })],
    ['an epoch with a leading zero', JSON.stringify({ epoch: '02', sealed: 'x' })],
  ])('is empty if it has %s', (_, content) => {
    expect(readPinList(content, { streams })).toEqual({ entries: [], isDark: false });
  });

  test('cannot be written if it has too many bytes or entries', async () => {
    const entry = pinned(await room.row('x'.repeat(30_000)));
    expect(() => writePinList([entry])).toThrow(/^pin list content is \d+ bytes \(cap 32768\)$/);
    expect(() => writePinList(Array.from({ length: 26 }, () => entry))).toThrow('pin list exceeds 25 entries');
  });
});
