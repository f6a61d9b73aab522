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
    ['truncates a name that is too long', { name: 'é'.repeat(40) }, { name: 'é'.repeat(32) }],
    ['drops a topic that is too long', { name: 'a', topic: 'é'.repeat(513) }, { name: 'a' }],
    ['drops an invalid position and category', { name: 'a', position: 3, category: 'x' }, { name: 'a' }],
    [
      'keeps unknown fields',
      { name: 'a', colour: 'red', custom: { x: 1 } },
      { name: 'a', colour: 'red', custom: { x: 1 } },
    ],
  ])('parseChannelMetadata %s', (_, content, metadata) => {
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
  ])('parseChannelMetadata rejects %s', (content) => expect(parseChannelMetadata(content)).toBeUndefined());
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

  test('have metadata that opens only with the channel key, in the edition it was sealed for', () => {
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
    ['reseals metadata sealed with the previous key', sealPrivateChannelMetadata(metadata, oldKey, id, 1n), 'quiet'],
    [
      'seals the stored name if the key does not open the metadata',
      sealPrivateChannelMetadata(metadata, newKey, id, 1n),
      'known',
    ],
    ['seals metadata that was never sealed', '', 'quiet'],
    ['leaves metadata that the current key opens', sealPrivateChannelMetadata(metadata, newKey, id, 2n), undefined],
    ['leaves metadata of a later epoch', sealPrivateChannelMetadata(metadata, newKey, id, 3n), undefined],
  ])('resealPrivateChannel %s', (_, content, name) => {
    const sealed = resealPrivateChannel(folded(content), keys, prevHex);
    expect(sealed && open(sealed, prevHex)?.metadata.name).toBe(name);
  });
});

test('parseCommunityMetadata keeps five relays, complete images and unknown fields', () => {
  const icon = { url: 'u', key: 'k', nonce: 'n', hash: 'h' };
  const content = { name: 'a', relays: ['1', '1', '', 2, '3', '4', '5', '6', '7'], icon, banner: { url: 'u' }, x: 1 };
  expect(parseCommunityMetadata(text(content))).toEqual({ name: 'a', relays: ['1', '3', '4', '5', '6'], icon, x: 1 });
  expect(parseCommunityMetadata(text({ name: 'é'.repeat(33) }))).toBeUndefined();
  expect(parseCommunityMetadata(text({ name: 'a', description: null }))).toBeUndefined();
});

test('parseCategory drops invalid fields and keeps unknown ones', () => {
  expect(parseCategory(text({ name: 3, position: 'A0', x: 1 }))).toEqual({ name: '', deleted: false, extra: { x: 1 } });
  expect(parseCategory(text({ name: 'a', deleted: true }))).toEqual({ name: '', deleted: true, extra: {} });
  expect(parseCategory('[]')).toBeUndefined();
});
