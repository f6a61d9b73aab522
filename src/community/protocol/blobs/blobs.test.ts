import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { bytesToBase64 } from '#src/core/base64.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { epochKeyCommitment, historyScopeId } from '../keys/entity-ids.ts';
import { parseHex32 } from '../keys/key-info.ts';
import { deriveControlSignerKey } from '../keys/stream-keys.ts';
import type { PlainRumor, StreamRumor } from '../types.ts';
import {
  buildHistoryDelivery,
  ingestHistoryDeliveries,
  parseHistoryDelivery,
} from '#src/community/sync/keys/history-delivery.ts';
import {
  forgetHistoryViews,
  historyViewsOf,
  historyViewStreamKey,
  loadHistoryViews,
} from '#src/community/sync/keys/history-views.ts';
import {
  decodeControlWrap,
  encodeControlWrap,
  recipientLocator,
  ROOT_SCOPE_HEX,
  unwrapBaseKey,
  unwrapEpochKey,
  wrapBaseKey,
  wrapEpochKey,
  wrapHistoryBlob,
} from './key-blobs.ts';
import { mintControlRoot, mintRekeyKey } from '#src/community/sync/keys/minted-keys.ts';
import { parseRekeyContent } from './rekey-content.ts';
import {
  checkRotation,
  findRekeyBlob,
  groupRekeyChunks,
  latestRekeyEpochWithin,
  preferRootKey,
  rekeyAddressEpochs,
  rotationPublishedMs,
} from './rekey-rotation.ts';
import { buildRekeyRumors, parseRekeyRumor } from './rekey-rumor.ts';
import { isSuppressed, suppressRetry } from '#src/community/sync/keys/retry-suppression.ts';

const bytes = (fill: number) => new Uint8Array(32).fill(fill);
const hex = (fill: number) => bytesToHex(bytes(fill));
const [communityId, channelId, key] = [bytes(7), bytes(0x4d), bytes(9)];
const channelIdHex = hex(0x4d) as ChannelId;
const communityIdHex = hex(7) as CommunityId;
const [alice, bob] = [hex(0xa1), hex(0xb0)] as [Pubkey, Pubkey];

afterEach(async () => {
  await runExitResets();
  vi.useRealTimers();
});

describe('key blobs', () => {
  const controlRoot = bytes(5);
  const controlPk = deriveControlSignerKey(controlRoot, communityId, 3).pk;
  const full = wrapBaseKey(3, key, controlPk, controlRoot);

  test('have a fixed byte layout', () => {
    const zero = '00'.repeat(32);
    expect(bytesToHex(wrapEpochKey(channelId, 2n ** 40n, key))).toBe(`${hex(0x4d)}0000010000000000${hex(9)}`);
    expect(bytesToHex(full)).toBe(`${zero}0000000000000003${hex(9)}${controlPk}${hex(5)}`);
    expect(bytesToHex(encodeControlWrap(3, controlRoot))).toBe(`0000000000000003${hex(5)}`);
  });

  test('return the wrapped keys when unwrapped', () => {
    expect(unwrapEpochKey(wrapEpochKey(channelId, 2, key), channelId, 2)).toEqual(key);
    expect(unwrapBaseKey(full, communityId, 3)).toEqual({ newRoot: key, controlPk, controlRoot });
    expect(unwrapBaseKey(full.slice(0, 104), communityId, 3)).toEqual({ newRoot: key, controlPk });
    expect(unwrapBaseKey(full.slice(0, 72), communityId, 3)).toEqual({ newRoot: key });
    expect(decodeControlWrap(encodeControlWrap(3, controlRoot))).toEqual({ epoch: 3n, controlRoot });
  });

  test.each([
    ['a wrong length', () => unwrapEpochKey(full.slice(0, 104), channelId, 9), 'wrapped key must be 72 bytes, got 104'],
    [
      'a wrong scope, which is checked before the epoch',
      () => unwrapEpochKey(full.slice(0, 72), channelId, 9),
      'wrapped key scope mismatch',
    ],
    ['a wrong epoch', () => unwrapEpochKey(full.slice(0, 72), bytes(0), 9), 'wrapped key epoch mismatch'],
    [
      'a root key of a wrong length',
      () => unwrapBaseKey(full.slice(1), communityId, 3),
      '72, 104 or 136 bytes, got 135',
    ],
    [
      'a channel key instead of a root key',
      () => unwrapBaseKey(wrapEpochKey(channelId, 3, key), communityId, 3),
      'scope mismatch',
    ],
    [
      'a control root that does not match its address',
      () => unwrapBaseKey(wrapBaseKey(3, key, alice, controlRoot), communityId, 3),
      'wrapped control_root does not derive to its control_pk',
    ],
    ['a control wrap that is too short', () => decodeControlWrap(bytes(1)), 'control_wrap must be 40 bytes, got 32'],
  ])('are rejected with %s', (_, open, message) => expect(open).toThrow(message));
});

const opened = ({ pubkey, id, created_at, ...rumor }: StreamRumor, changes: Partial<PlainRumor> = {}): PlainRumor => ({
  ...rumor,
  author: pubkey,
  rumorId: id,
  createdAt: created_at,
  ms: created_at * 1000,
  ...changes,
});

describe('rotations', () => {
  const prevCommit = bytesToHex(epochKeyCommitment(1, key));
  const step = { scopeHex: channelIdHex, newEpoch: 2n, prevEpoch: 1n, prevCommit };
  const blobs = Array.from({ length: 200 }, (_, i) => ({ locator: hex(i), wrapped: 'w'.repeat(100) }));
  const chunkTags = (rumors: readonly StreamRumor[]) => rumors.map(({ tags }) => tags[4]?.slice(1).join('/'));

  test('are split into chunks and reassembled', () => {
    const authority = { entityId: bytes(1), version: 4n, editionHash: bytes(2) };
    const rumors = buildRekeyRumors(alice, step, blobs, 5_042, authority, { severed: true });
    expect(chunkTags(rumors)).toEqual(['1/3', '2/3', '3/3']);
    expect(rumors[0]?.tags.map(([name]) => name)).toEqual([
      'scope',
      'newepoch',
      'prevepoch',
      'prevcommit',
      'chunk',
      'vac',
      'sever',
      'ms',
    ]);
    const chunks = rumors.map((rumor) => parseRekeyRumor(opened(rumor)));
    expect(chunks.map((chunk) => chunk.blobs.length)).toEqual([80, 80, 40]);
    const [rotation, ...others] = groupRekeyChunks(chunks);
    expect(others).toEqual([]);
    expect(rotation).toMatchObject({
      ...step,
      rotator: alice,
      chunkCount: 3,
      complete: true,
      severed: false,
      authority,
    });
    expect(findRekeyBlob(rotation!, hex(199))).toEqual(blobs[199]);
    expect(rotationPublishedMs(rotation!)).toBe(5_000);
  });

  test('have chunks small enough for double encryption, and chunks added later raise the count', () => {
    const long = blobs.map((blob) => ({ ...blob, wrapped: 'w"'.repeat(200) }));
    const rumors = buildRekeyRumors(alice, { ...step, scopeHex: ROOT_SCOPE_HEX }, long, 0, undefined, {
      startAfter: 3,
    });
    expect(chunkTags(rumors).slice(0, 2)).toEqual(['4/4', '5/5']);
    for (const rumor of rumors) expect(JSON.stringify(rumor).length).toBeLessThanOrEqual(28_672);
    const none = buildRekeyRumors(alice, step, [], 0);
    expect([chunkTags(none), none[0]?.content]).toEqual([['1/1'], '[]']);
  });

  const chunkOf = (chunkIndex: number, chunkCount: number) => ({
    ...parseRekeyRumor(opened(buildRekeyRumors(alice, step, [], 0)[0]!)),
    chunkIndex,
    chunkCount,
  });
  test.each([
    ['incomplete if a chunk is missing', [chunkOf(1, 3), chunkOf(3, 3)], 3, false],
    ['incomplete if one chunk arrives twice', [chunkOf(1, 2), chunkOf(1, 2)], 2, false],
    ['complete if a chunk was added later', [chunkOf(1, 2), chunkOf(2, 2), chunkOf(3, 3)], 3, true],
    ['incomplete if the claimed chunk count is huge', [chunkOf(1, 4_294_967_295)], 4_294_967_295, false],
  ])('are %s', (_, chunks, chunkCount, complete) => {
    expect(groupRekeyChunks(chunks)).toMatchObject([{ chunkCount, complete }]);
  });

  test.each([
    ['accepts a rotation of the current key', 1n, key, { ok: true }],
    ['reports a fork if the device has another key of that epoch', 1n, bytes(8), { ok: false, reason: 'fork' }],
    ['reports a gap if the device has not reached that epoch', 0n, key, { ok: false, reason: 'gap' }],
    ['reports a fork if the device is already past that epoch', 2n, key, { ok: false, reason: 'fork' }],
  ])('checkRotation %s', (_, epoch, current, verdict) => {
    const [rotation] = groupRekeyChunks([chunkOf(1, 1)]);
    expect(checkRotation(rotation!, epoch, current)).toEqual(verdict);
  });

  const [sound] = buildRekeyRumors(alice, step, blobs.slice(0, 1), 0);
  const changed = (name: string, ...values: string[]): Partial<PlainRumor> => ({
    tags: [...sound!.tags.filter((tag) => tag[0] !== name), ...(values.length > 0 ? [[name, ...values]] : [])],
  });
  test.each<[Partial<PlainRumor>, string]>([
    [{ kind: 9 }, 'not a rekey rumor'],
    [{ sealKind: 20014, tags: [] }, 'rekey seals must be encrypted (TAVR-02 §5)'],
    [{ tags: [...sound!.tags, ['scope', channelIdHex]] }, 'bad scope tag'],
    [changed('newepoch', '02'), 'bad newepoch tag'],
    [changed('newepoch', '18446744073709551616'), 'bad newepoch tag'],
    [changed('prevepoch'), 'bad prevepoch tag'],
    [changed('prevepoch', '2'), 'newepoch must exceed prevepoch'],
    [changed('prevcommit', 'ab'), 'bad prevcommit tag'],
    [changed('chunk', '2', '1'), 'bad chunk tag'],
    [changed('chunk', '01', '2'), 'bad chunk tag'],
    [changed('chunk', '1'), 'bad chunk tag'],
    [changed('sever', '0'), 'bad sever tag'],
    [{ content: '{}' }, 'bad rekey content'],
  ])('with %o are rejected: %s', (changes, message) => {
    expect(() => parseRekeyRumor(opened(sound!, changes))).toThrow(message);
  });

  test.each([
    ['drops unknown fields of a blob', '[{"locator":"a","wrapped":"b","x":1}]', [{ locator: 'a', wrapped: 'b' }]],
    ['rejects a duplicate key', '[{"locator":"a","locator":"a","wrapped":"b"}]', undefined],
    ['rejects a number as the locator', '[{"locator":1,"wrapped":"b"}]', undefined],
    ['rejects 121 blobs', JSON.stringify(Array.from({ length: 121 }, () => ({ locator: '', wrapped: '' }))), undefined],
  ])('parseRekeyContent %s', (_, text, list) => expect(parseRekeyContent(text)).toEqual(list));

  test('latestRekeyEpochWithin throws if the latest announced epoch reaches the limit', () => {
    const epochs = rekeyAddressEpochs([key], channelId, 3);
    const [first, second, third] = [...epochs.keys()] as [Pubkey, Pubkey, Pubkey];
    expect(latestRekeyEpochWithin(epochs, [alice], 3)).toBe(0);
    expect(latestRekeyEpochWithin(epochs, [second, first], 3)).toBe(2);
    expect(() => latestRekeyEpochWithin(epochs, [third], 3)).toThrow('at least 3 times');
    expect(preferRootKey(bytes(2), bytes(1))).toEqual(bytes(1));
  });
});

function memoryKv(): KvStore & { readonly values: Map<string, unknown> } {
  const values = new Map<string, unknown>();
  return {
    values,
    get: async (name) => values.get(name),
    set: async (name, value) => void values.set(name, value),
    delete: async (name) => void values.delete(name),
    list: async () => Array.from(values, ([name, value]) => ({ key: name, value })),
  };
}

describe('minted keys', () => {
  const mint = (store: KvStore) => mintRekeyKey(store, communityIdHex, ROOT_SCOPE_HEX, 2n, hex(1));

  test('are the same for each attempt, also after a reload', async () => {
    const store = memoryKv();
    const [first, second] = await Promise.all([mint(store), mint(store)]);
    expect(second).toEqual(first);
    await runExitResets();
    expect(await mint(store)).toEqual(first);
    expect(await mintControlRoot(store, communityIdHex, 2n, hex(1))).not.toEqual(first);
  });

  test('are returned only if the device can store them, and the next attempt gets the same ones', async () => {
    const tried: unknown[] = [];
    const forgetful = { ...memoryKv(), set: async (_: string, value: unknown) => void tried.push(value) };
    await expect(mint(forgetful)).rejects.toThrow('This device is full');
    const store = memoryKv();
    await mint(store);
    expect([...store.values.values()]).toEqual(tried);
  });
});

test('suppressRetry skips a failed blob of one sender for an hour', () => {
  suppressRetry('access:x:1', alice, 'w', 1_000);
  expect(isSuppressed('access:x:1', alice, 'w', 3_600_999)).toBe(true);
  expect(isSuppressed('access:x:1', alice, 'w', 3_601_000)).toBe(false);
  expect(isSuppressed('access:x:1', bob, 'w', 1_000)).toBe(false);
});

describe('the history keys of a channel', () => {
  const view = { address: hex(3), convKey: hex(4) };
  const locator = recipientLocator(alice, bob, bytesToHex(historyScopeId(channelId)), 2);
  const deliveryOf = (wrapped: string, epoch = 2n) =>
    parseHistoryDelivery(
      opened(buildHistoryDelivery(alice, channelIdHex, epoch, [{ locator, wrapped }], 1)),
      channelIdHex,
    )!;
  const readerWith = (store: KvStore) => ({
    store,
    communityIdHex,
    channelIdHex,
    me: bob,
    currentEpoch: 5n,
    heldEpochs: [4n],
    trusted: (pubkey: Pubkey) => pubkey === alice,
    decrypt: vi.fn<(sender: Pubkey, text: string) => Promise<string>>(async (_, text) => text),
  });

  test('are received once and stored until the community is forgotten', async () => {
    const store = memoryKv();
    const reader = readerWith(store);
    const delivery = deliveryOf(wrapHistoryBlob(channelId, 2, view));
    expect(await ingestHistoryDeliveries([delivery, delivery], reader)).toBe(1);

    await runExitResets();
    expect(historyViewsOf(communityIdHex, channelIdHex)).toEqual([]);
    await loadHistoryViews(store);
    expect(historyViewsOf(communityIdHex, channelIdHex)).toEqual([{ epoch: 2n, view }]);
    expect(historyViewStreamKey(view)).toEqual({
      pk: view.address,
      convKey: parseHex32(view.convKey),
      restricted: true,
    });

    await forgetHistoryViews(store, communityIdHex);
    expect([historyViewsOf(communityIdHex, channelIdHex), store.values.size]).toEqual([[], 0]);
  });

  test.each([
    ['the current epoch', deliveryOf('x', 5n), {}],
    ['an epoch whose key the device has', deliveryOf('x', 4n), {}],
    ['an untrusted sender', deliveryOf('x'), { trusted: () => false }],
    ['a delivery to another member', deliveryOf('x'), { me: alice }],
  ])('are not decrypted if they are from %s', async (_, delivery, changes) => {
    const reader = { ...readerWith(memoryKv()), ...changes };
    expect(await ingestHistoryDeliveries([delivery], reader)).toBe(0);
    expect(reader.decrypt).not.toHaveBeenCalled();
  });

  test.each([
    ['a wrong scope', bytesToBase64(new Uint8Array(104))],
    ['a wrong epoch', wrapHistoryBlob(channelId, 3, view)],
    ['a wrong length', bytesToBase64(new Uint8Array(3))],
  ])('are decrypted only once an hour if their blob has %s', async (_, broken) => {
    const reader = readerWith(memoryKv());
    const delivery = deliveryOf(broken);
    expect(await ingestHistoryDeliveries([delivery, delivery], reader)).toBe(0);
    expect(reader.decrypt).toHaveBeenCalledTimes(1);
  });

  test('are accepted only from an encrypted delivery for this channel', () => {
    const rumor = buildHistoryDelivery(alice, channelIdHex, 2n, []);
    expect(parseHistoryDelivery(opened(rumor), channelIdHex)).toEqual({ deliverer: alice, epoch: 2n, blobs: [] });
    expect(parseHistoryDelivery(opened(rumor), hex(1) as ChannelId)).toBeUndefined();
    expect(parseHistoryDelivery(opened(rumor, { sealKind: 20014 }), channelIdHex)).toBeUndefined();
    expect(
      parseHistoryDelivery(opened({ ...rumor, tags: [...rumor.tags, ['delivery', 'history']] }), channelIdHex),
    ).toBeUndefined();
  });
});
