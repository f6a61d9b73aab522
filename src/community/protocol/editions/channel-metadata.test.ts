import { beforeEach, describe, expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { ChannelMetadata, FoldedChannel } from '../types.ts';
import { parseCategory } from './category-content.ts';
import { parseChannelMetadata } from './parse-channel-metadata.ts';
import { idOf, keyOf } from './community.fixture.ts';
import { parseCommunityMetadata } from './community-metadata.ts';
import { clearPrivateChannelSealCache, openPrivateChannelSeal } from './private-channel-seal.ts';
import { resealPrivateChannel, sealPrivateChannelMetadata } from './seal-private-channel.ts';

const text = (content: unknown): string => JSON.stringify(content);

describe('public channels', () => {
  test.each([
    ['a name that is too long', { name: 'é'.repeat(40) }, { name: 'é'.repeat(32) }],
    ['a topic that is too long', { name: 'a', topic: 'é'.repeat(513) }, { name: 'a' }],
    ['a broken position', { name: 'a', position: 3, category: 'x' }, { name: 'a' }],
    [
      'what is new to us',
      { name: 'a', colour: 'red', custom: { x: 1 } },
      { name: 'a', colour: 'red', custom: { x: 1 } },
    ],
  ])('reads %s', (_, content, metadata) => {
    const read = parseChannelMetadata(text({ ...content, private: false }));
    expect(read).toEqual({ metadata: { ...metadata, private: false } });
  });

  test.each([
    '[]',
    'null',
    '{"name":"a"}',
    '{"name":"","private":false}',
    '{"name":"a","private":false,"deleted":1}',
    '{"name":"a","private":false,"custom":[]}',
    '{"private":true,"sealed":"","epoch":"01"}',
  ])('refuses %s', (content) => expect(parseChannelMetadata(content)).toBeUndefined());
});

describe('private channels', () => {
  const id = new Uint8Array(32).fill(1);
  const [oldKey, newKey] = [new Uint8Array(32).fill(2), new Uint8Array(32).fill(3)];
  const keys = { id, key: newKey, epoch: 2n, name: 'known', priors: [{ key: oldKey, epoch: 1n }] };
  const metadata: ChannelMetadata = { name: 'quiet', private: true, topic: 'shh' };
  const prevHex = idOf('c');

  const folded = (content: string, follows?: string): FoldedChannel => {
    const read = parseChannelMetadata(content);
    return {
      channelIdHex: idOf('1') as ChannelId,
      name: '',
      isPrivate: true,
      deleted: false,
      metadata: read?.metadata ?? metadata,
      ...(read?.sealed && { sealed: { ...read.sealed, ...(follows && { prevHex: follows }) } }),
    };
  };
  const open = (content: string, follows?: string) => {
    const { sealed } = folded(content, follows);
    return sealed && openPrivateChannelSeal(sealed, keys);
  };

  beforeEach(clearPrivateChannelSealCache);

  test('only holders of the key read it, and only in the edition for which it was sealed', () => {
    const extras = { creator: keyOf('a'), publicUntil: 17 };
    const content = sealPrivateChannelMetadata({ ...metadata, deleted: true }, newKey, id, 2n, prevHex, extras);
    expect(JSON.parse(content)).toEqual({ private: true, epoch: '2', sealed: expect.any(String), deleted: true });
    expect(open(content, prevHex)).toEqual({ metadata, ...extras });
    expect(open(content, idOf('d'))).toBeUndefined();
    expect(open(content)).toBeUndefined();
    const { sealed } = folded(content, prevHex);
    expect(sealed && openPrivateChannelSeal(sealed, { ...keys, key: oldKey })).toBeUndefined();
    expect(open(sealPrivateChannelMetadata(metadata, newKey, id, 2n))?.metadata).toEqual(metadata);
  });

  test.each([
    ['one under the key before', sealPrivateChannelMetadata(metadata, oldKey, id, 1n), 'quiet'],
    ['one that its key does not open', sealPrivateChannelMetadata(metadata, newKey, id, 1n), 'known'],
    ['one that was never sealed', '', 'quiet'],
    ['not one that opens', sealPrivateChannelMetadata(metadata, newKey, id, 2n), undefined],
    ['not one of a key to come', sealPrivateChannelMetadata(metadata, newKey, id, 3n), undefined],
  ])('a new key seals the channel anew: %s', (_, content, name) => {
    const sealed = resealPrivateChannel(folded(content), keys, prevHex);
    expect(sealed && open(sealed, prevHex)?.metadata.name).toBe(name);
  });
});

test('community metadata keeps five relays, whole pictures and what is new to us', () => {
  const icon = { url: 'u', key: 'k', nonce: 'n', hash: 'h' };
  const content = { name: 'a', relays: ['1', '1', '', 2, '3', '4', '5', '6', '7'], icon, banner: { url: 'u' }, x: 1 };
  expect(parseCommunityMetadata(text(content))).toEqual({ name: 'a', relays: ['1', '3', '4', '5', '6'], icon, x: 1 });
  expect(parseCommunityMetadata(text({ name: 'é'.repeat(33) }))).toBeUndefined();
  expect(parseCommunityMetadata(text({ name: 'a', description: null }))).toBeUndefined();
});

test('a category reads what it can', () => {
  expect(parseCategory(text({ name: 3, position: 'A0', x: 1 }))).toEqual({ name: '', deleted: false, extra: { x: 1 } });
  expect(parseCategory(text({ name: 'a', deleted: true }))).toEqual({ name: '', deleted: true, extra: {} });
  expect(parseCategory('[]')).toBeUndefined();
});
