import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { ENCRYPTED_SEAL_KIND, PLAIN_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelStream, SealKind } from '#src/community/protocol/types.ts';
import { filterRetiredEpochRows } from './filter-retired-epoch-rows.ts';
import { openChatBatch } from './open-chat-batch.ts';
import { clearOpenedChatMemo, forgetOpenedChatRumor, forgetUnmatchedChatWraps } from './opened-wraps.ts';

// Batches of 24 or more go to workers, which all fail in this file.
vi.stubGlobal(
  'Worker',
  class {
    postMessage(): void {
      throw new Error('out of memory');
    }
    terminate(): void {}
  },
);

const idHex = '4d'.repeat(32) as ChannelId;
const streamOf = (epoch: bigint) => {
  const group = deriveChannelStreamKey(randomKey32(), randomKey32(), epoch);
  return { epoch, group } satisfies ChannelStream;
};
const first = streamOf(1n);
const second = streamOf(2n);
const writerGroup = { ...second.group, restricted: true as const };
const writerStream: ChannelStream = { epoch: 2n, group: writerGroup, writer: { epoch: 3, from: 0 } };

const sk = generateSecretKey();
const signer = { signEvent: async (template: EventTemplate): Promise<NostrEvent> => finalizeEvent(template, sk) };

interface MessageFields {
  readonly stream?: ChannelStream;
  readonly tags?: string[][];
  readonly atSecs?: number;
  readonly sealKind?: SealKind;
  readonly forge?: (seal: NostrEvent) => NostrEvent;
}

async function write(
  content: string,
  { stream = first, atSecs = 1_000, ...fields }: MessageFields = {},
): Promise<NostrEvent> {
  const tags = fields.tags ?? channelBindingTags(idHex, stream.epoch);
  const rumor = buildStreamRumor({ kind: 9, content, tags, pubkey: getPublicKey(sk) as Pubkey, ms: atSecs * 1000 });
  const seal = await sealStreamRumor(rumor, fields.sealKind ?? ENCRYPTED_SEAL_KIND, stream.group, signer);
  return wrapStreamSeal(fields.forge?.(seal) ?? seal, stream.group, nowSeconds());
}

const channelWith = (...streams: ChannelStream[]) => ({ idHex, streams });
const read = async (wraps: NostrEvent[], ...streams: ChannelStream[]) =>
  (await openChatBatch(wraps, channelWith(...streams))).map(({ content }) => content);

beforeEach(clearOpenedChatMemo);

test.each([
  ['checks the signatures', 30],
  ['opens the wraps', 120],
])('openChatBatch opens each wrap once and in order, although each worker that %s fails', async (_, count) => {
  const texts = Array.from({ length: count }, (_, index) => `message ${index}`);
  const wraps = await Promise.all(texts.map((text) => write(text)));
  // The first batch starts the workers.
  await openChatBatch(wraps, channelWith(first), { remember: false });
  const rows = await openChatBatch([...wraps, ...wraps.slice(0, 3)], channelWith(second, first));
  expect(rows.map(({ content }) => content)).toEqual(texts);
  expect(rows[0]).toMatchObject({ channelIdHex: idHex, epoch: 1n, streamPk: first.group.pk, ms: 1_000_000 });
});

describe('openChatBatch skips only the invalid message', () => {
  const binding = channelBindingTags(idHex, 2n);
  test.each<[string, MessageFields]>([
    ['under a plain seal', { sealKind: PLAIN_SEAL_KIND }],
    ['with a forged signature', { forge: (seal) => ({ ...seal, sig: 'ab'.repeat(64) }) }],
    ['with an invalid seal', { forge: () => ({ kind: 20013 }) as NostrEvent }],
    ['of another channel', { tags: channelBindingTags('00'.repeat(32) as ChannelId, 1n) }],
    ['of another epoch', { tags: binding }],
    ['with a writer epoch at the read address', { tags: [...channelBindingTags(idHex, 1n), ['wepoch', '3']] }],
    ['without a writer epoch at a writer address', { stream: writerStream }],
    ['with two writer epochs', { stream: writerStream, tags: [...binding, ['wepoch', '3'], ['wepoch', '3']] }],
    ['with a writer epoch in another spelling', { stream: writerStream, tags: [...binding, ['wepoch', '03']] }],
  ])('%s', async (_, fields) => {
    const wraps = [await write('before'), await write('bad', fields), await write('after')];
    expect(await read(wraps, first, writerStream)).toEqual(['before', 'after']);
  });
});

test('a writer’s message is opened even if a copy with an invalid signature arrived first', async () => {
  const tags = [...channelBindingTags(idHex, 2n), ['wepoch', '3']];
  const wrap = await write('official', { stream: writerStream, tags });
  expect(await read([{ ...wrap, sig: '00'.repeat(64) }], writerStream)).toEqual([]);
  expect(await read([wrap], writerStream)).toEqual(['official']);
});

test('a false copy of a wrap does not prevent the genuine one from being opened', async () => {
  const wrap = await write('true');
  const copy = { ...wrap, content: (await write('false')).content };
  expect(await read([copy], first)).toEqual([]);
  expect(await read([copy, wrap], first)).toEqual(['true']);
});

test('opened messages are cached, and deleted ones are forgotten', async () => {
  const wraps = [await write('one'), await write('two')];
  const [one] = await openChatBatch(wraps, channelWith(first), { remember: false });
  const [again] = await openChatBatch(wraps, channelWith(first));
  expect(again).not.toBe(one);
  expect((await openChatBatch(wraps, channelWith(first)))[0]).toBe(again);
  forgetOpenedChatRumor(again!.rumorId);
  expect(await read(wraps, first)).toEqual(['two']);
});

test('wraps of an unknown stream are opened after forgetUnmatchedChatWraps, once its key is known', async () => {
  const wraps = [await write('new epoch', { stream: second })];
  expect(await read(wraps, first)).toEqual([]);
  expect(await read(wraps, first, second)).toEqual([]);
  forgetUnmatchedChatWraps();
  expect(await read(wraps, first, second)).toEqual(['new epoch']);
});

test('messages from after the end of an epoch are rejected, unless the end turns out to be later', async () => {
  const wraps = [await write('last', { atSecs: 500 }), await write('late', { atSecs: 501 })];
  expect(await read(wraps, { ...first, retiredAt: 500 })).toEqual(['last']);
  expect(await read(wraps, { ...first, retiredAt: 501 })).toEqual(['last', 'late']);

  const rows = await openChatBatch(wraps, channelWith(first));
  const ended = { ...first, retiredAt: 500 };
  expect(filterRetiredEpochRows(rows, channelWith(ended))).toEqual(rows.slice(0, 1));
  expect(filterRetiredEpochRows(rows, channelWith(ended, first))).toBe(rows);
});

test('an aborted batch opens no wraps, and they can still be opened later', async () => {
  const wraps = [await write('one')];
  expect(await openChatBatch(wraps, channelWith(first), { signal: AbortSignal.abort() })).toEqual([]);
  expect(await read(wraps, first)).toEqual(['one']);
});
