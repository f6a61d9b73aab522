import { hexToBytes } from '@noble/hashes/utils.js';
import { finalizeEvent, getEventHash, getPublicKey } from 'nostr-tools/pure';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { deriveChannelStreamKey } from '../keys/stream-keys.ts';
import answers from '../known-answers.json' with { type: 'json' };
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { ENCRYPTED_SEAL_KIND, PLAIN_SEAL_KIND, STREAM_WRAP_KIND } from '../kinds.ts';
import type { SealKind, StreamKey } from '../types.ts';
import { buildStreamRumor } from './build-stream-rumor.ts';
import { rumorSendMs } from './rumor-send-ms.ts';
import { channelBindingTags, checkChannelBinding } from './channel-binding.ts';
import { openStreamRumor, openStreamWrap } from './open-stream-wrap.ts';
import { sealStreamRumor } from './seal-stream-rumor.ts';
import { encryptForStream } from './stream-cipher.ts';
import { rewrapPlainSeal, wrapStreamSeal } from './wrap-stream-seal.ts';

const sk = hexToBytes(answers.inputs.memberSecret);
const author = getPublicKey(sk) as Pubkey;
const signer = { signEvent: async (template: EventTemplate): Promise<NostrEvent> => finalizeEvent(template, sk) };
const channelId = answers.inputs.channelId as ChannelId;
const streamOf = (epoch: number) =>
  deriveChannelStreamKey(hexToBytes(answers.inputs.communityRoot), hexToBytes(channelId), epoch);
const stream = streamOf(2);
const withCode = (code: string, message?: string) =>
  expect.objectContaining({ name: 'StreamError', code, ...(message && { message }) });

afterEach(() => void vi.useRealTimers());

test('openStreamRumor opens a message written by another client', () => {
  const { wrap, opensTo, channelEpoch } = answers.message;
  const row = openStreamRumor(wrap, stream);
  expect(row).toMatchObject({ ...opensTo, wrapId: wrap.id, streamPk: wrap.pubkey, sealKind: ENCRYPTED_SEAL_KIND });
  expect(() => checkChannelBinding(row, channelId, BigInt(channelEpoch))).not.toThrow();
});

test.each([ENCRYPTED_SEAL_KIND, PLAIN_SEAL_KIND] as const)(
  'a message with seal kind %i is unchanged after it was sealed, wrapped and opened',
  async (sealKind) => {
    vi.useFakeTimers({ now: 5_000_900, toFake: ['Date'] });
    const tags = channelBindingTags(channelId, 2n);
    const rumor = buildStreamRumor({ kind: CHAT_MESSAGE_KIND, content: 'añ😀"\n', tags, pubkey: author, ms: 1_999.7 });
    const seal = await sealStreamRumor(rumor, sealKind, stream, signer);
    const wrap = await wrapStreamSeal(seal, stream, nowSeconds(), { owner: author, expiration: 77.9 });
    expect(wrap).toMatchObject({
      kind: STREAM_WRAP_KIND,
      pubkey: stream.pk,
      created_at: 5_000,
      tags: [
        ['p', author],
        ['expiration', '77'],
      ],
    });
    expect(openStreamRumor(wrap, stream)).toMatchObject({
      rumorId: rumor.id,
      author,
      content: 'añ😀"\n',
      tags: [...tags, ['ms', '999']],
      createdAt: 1,
      ms: 1_999,
      sealKind,
    });
  },
);

test('rewrapPlainSeal moves a plain seal to another stream, and rejects an encrypted one', async () => {
  const rumor = buildStreamRumor({ kind: 3308, content: '', pubkey: author, createdAtSecs: 7 });
  const seal = await sealStreamRumor(rumor, PLAIN_SEAL_KIND, stream, signer);
  const moved = openStreamRumor(await rewrapPlainSeal(seal, streamOf(3), nowSeconds()), streamOf(3));
  expect(moved).toMatchObject({ rumorId: rumor.id, ms: 7_000, streamPk: streamOf(3).pk });
  const encrypted = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, signer);
  await expect(rewrapPlainSeal(encrypted, stream, nowSeconds())).rejects.toEqual(withCode('bad-seal-kind'));
});

describe('checks before signing', () => {
  const rumorOf = (length: number) => buildStreamRumor({ kind: 9, content: 'a'.repeat(length), pubkey: author, ms: 1 });

  test.each([
    ['is too long for its seal', 66_000, ENCRYPTED_SEAL_KIND],
    ['fits into its seal, which is too long for the wrap', 50_000, ENCRYPTED_SEAL_KIND],
    ['is too long for a plain seal', 65_400, PLAIN_SEAL_KIND],
  ] as const)('sealStreamRumor rejects a rumor that %s', async (_, length, sealKind) => {
    const signEvent = vi.fn<typeof signer.signEvent>(signer.signEvent);
    await expect(sealStreamRumor(rumorOf(length), sealKind, stream, { signEvent })).rejects.toEqual(
      withCode('oversize'),
    );
    expect(signEvent).not.toHaveBeenCalled();
  });

  test('buildStreamRumor rejects a negative send time', () => {
    expect(() => buildStreamRumor({ kind: 9, content: '', pubkey: author, ms: -1 })).toThrow(
      withCode('bad-ms', 'send time must be a non-negative epoch-ms, got -1'),
    );
  });
});

test('sealStreamRumor rejects a signer who is not the author of the rumor', async () => {
  const rumor = buildStreamRumor({ kind: 9, content: '', pubkey: stream.pk, ms: 1 });
  await expect(sealStreamRumor(rumor, PLAIN_SEAL_KIND, stream, signer)).rejects.toEqual(withCode('author-mismatch'));
});

test.each([
  ['no tag', [], 7_000],
  [
    'the first of two tags',
    [
      ['ms', '1'],
      ['ms', '2'],
    ],
    7_001,
  ],
  ['three digits', [['ms', '999']], 7_999],
])('rumorSendMs reads %s', (_, tags, ms) => expect(rumorSendMs(7, tags)).toBe(ms));

test.each([['007'], ['1000'], ['-1'], ['1.5'], []])('rumorSendMs refuses %j', (...value) => {
  expect(() => rumorSendMs(7, [['ms', ...value]])).toThrow(withCode('bad-ms', `malformed ms tag: ${value[0] ?? ''}`));
});

describe('wraps by a hostile member', () => {
  const honest = { kind: 9, content: 'hi', tags: [], created_at: 5, pubkey: author as string };
  const rumorText = (changes: object) => {
    const rumor = { ...honest, ...changes };
    return JSON.stringify({ ...rumor, id: hashOfAnything(rumor) });
  };
  // What a careless check of the id would accept: the hash of any input.
  const hashOfAnything = (rumor: typeof honest) => {
    try {
      return getEventHash(rumor);
    } catch {
      return 'a'.repeat(64);
    }
  };
  const wrapOf = (sealText: string): NostrEvent =>
    finalizeEvent(
      { kind: STREAM_WRAP_KIND, content: encryptForStream(stream.convKey, sealText), tags: [], created_at: 1 },
      stream.sk,
    );
  const sealOf = (content: string, kind: number = PLAIN_SEAL_KIND) =>
    finalizeEvent({ kind, content, tags: [], created_at: 5 }, sk);

  test.each([
    ['nothing', 'null'],
    ['a list', '[]'],
    ['text that is not JSON', 'hello'],
    ['deep nesting', '['.repeat(30_000)],
    ['a time as text', rumorText({ created_at: '5' })],
    ['an infinite time', rumorText({}).replace('"created_at":5', '"created_at":1e400')],
    ['a time above the safe integers', rumorText({ created_at: Number.MAX_SAFE_INTEGER + 1 })],
    ['a kind out of range', rumorText({ kind: 70_000 })],
    ['tags that are not a list', rumorText({ tags: 'ms' })],
    ['a tag with a number', rumorText({ tags: [['ms', 1]] })],
    ['content that is an object', rumorText({ content: {} })],
  ])('openStreamRumor rejects an invalid rumor: %s', (_, text) => {
    expect(() => openStreamRumor(wrapOf(JSON.stringify(sealOf(text))), stream)).toThrow(withCode('parse'));
    expect(() => openStreamRumor(wrapOf(text), stream)).toThrow(withCode('decrypt'));
  });

  const reordered = Object.fromEntries(Object.entries(JSON.parse(rumorText({}))).toReversed());
  test.each([
    ['with reordered keys and white space', JSON.stringify(reordered, null, 2)],
    ['with a duplicate key, of which the last value counts', rumorText({}).replace('"kind":9', '"kind":1,"kind":9')],
  ])('openStreamRumor accepts JSON %s', (_, text) => {
    expect(openStreamRumor(wrapOf(JSON.stringify(sealOf(text))), stream)).toMatchObject({ kind: 9, content: 'hi' });
  });

  const seal = sealOf(rumorText({}));
  const wrap = wrapOf(JSON.stringify(seal));
  const restricted: StreamKey = { pk: stream.pk, convKey: stream.convKey, restricted: true };
  const { sig: _sig, ...unsigned } = wrap;
  test.each<[string, StreamKey, Parameters<typeof openStreamWrap>[0], string, string?]>([
    ['an event of another kind', stream, { ...wrap, kind: 4 }, 'bad-wrap-kind', 'not a stream wrap: kind 4'],
    ['a wrap of another stream', streamOf(3), wrap, 'author-mismatch', "wrap author is not this stream's address"],
    ['an unsigned wrap on a restricted stream', restricted, unsigned, 'bad-wrap-signature'],
    ['a changed wrap on a restricted stream', restricted, { ...wrap, created_at: 2 }, 'bad-wrap-signature'],
    [
      'a wrap with invalid ciphertext',
      stream,
      { ...wrap, content: 'x' },
      'decrypt',
      'wrap decrypt: invalid payload length: 1',
    ],
    [
      'a seal of an unknown kind',
      stream,
      wrapOf(JSON.stringify(sealOf('', 1))),
      'bad-seal-kind',
      'unknown seal kind 1',
    ],
    ['a seal without a signature', stream, wrapOf(JSON.stringify({ ...seal, sig: undefined })), 'bad-seal-signature'],
    ['a changed seal', stream, wrapOf(JSON.stringify({ ...seal, created_at: 6 })), 'bad-seal-signature'],
    [
      'an encrypted seal that does not decrypt',
      stream,
      wrapOf(JSON.stringify(sealOf(rumorText({}), ENCRYPTED_SEAL_KIND satisfies SealKind))),
      'decrypt',
    ],
    [
      'a rumor by another author than its seal',
      stream,
      wrapOf(JSON.stringify(sealOf(rumorText({ pubkey: stream.pk })))),
      'author-mismatch',
      "rumor author does not match the seal's signer",
    ],
    [
      'a rumor with a wrong id',
      stream,
      wrapOf(JSON.stringify(sealOf(rumorText({}).replace('"hi"', '"ho"')))),
      'bad-rumor-id',
    ],
    ['an invalid send time', stream, wrapOf(JSON.stringify(sealOf(rumorText({ tags: [['ms', '01']] })))), 'bad-ms'],
  ])('openStreamRumor rejects %s', (_, key, event, code, message) => {
    expect(() => openStreamRumor(event, key)).toThrow(withCode(code, message));
  });

  test('openStreamRumor requires a signed wrap only on a restricted stream', () => {
    expect(openStreamRumor(unsigned, stream).content).toBe('hi');
    expect(openStreamRumor(wrap, restricted).content).toBe('hi');
  });
});

test.each([
  [
    'another channel',
    [
      ['channel', 'a'.repeat(64)],
      ['epoch', '2'],
    ],
    'channel-binding mismatch (splice)',
  ],
  [
    'another epoch',
    [
      ['channel', channelId],
      ['epoch', '3'],
    ],
    'epoch-binding mismatch (splice)',
  ],
  ['no epoch', [['channel', channelId]], 'epoch-binding mismatch (splice)'],
  [
    'the same channel twice',
    [
      ['channel', channelId],
      ['channel', channelId],
      ['epoch', '2'],
    ],
    'duplicate binding tag: channel',
  ],
])('checkChannelBinding rejects a rumor with %s', (_, tags, message) => {
  expect(() => checkChannelBinding({ tags }, channelId, 2n)).toThrow(withCode('binding-mismatch', message));
});
