import { expect, test } from 'vitest';
import {
  buildImetaTag,
  imetaFromTagPairs,
  isUsableAttachmentEncryption,
  matchImetaUrl,
  parseImetaTags,
  profileImageImeta,
  profileImetaTags,
  tagsWithoutImeta,
  unencryptedPictureUrl,
} from './imeta.ts';

const key = 'ab'.repeat(32);

test('parseImetaTags reads the type, thumbnail, fallbacks and encryption of an attachment', () => {
  const tag = [
    'imeta',
    'url https://a.example/1',
    'm image/png',
    'm image/webp',
    'fallback https://b.example/1',
    'fallback https://c.example/1',
    'content-warning',
    'nonsense',
    'alt ',
    'image https://a.example/thumb',
    'webxdc abc',
    'encryption-algorithm AES-GCM',
    `decryption-key ${Buffer.from(key, 'hex').toString('base64url')}`,
    'decryption-nonce 0A0B',
    `ox ${'F'.repeat(64)}`,
  ];
  const records = parseImetaTags([tag, ['imeta', 'm image/png'], ['e', 'url https://x.example/']]);
  expect([...records.values()]).toEqual([
    {
      url: 'https://a.example/1',
      mime: 'image/webp',
      thumbnail: 'https://a.example/thumb',
      webxdc: 'abc',
      spoiler: true,
      fallbacks: ['https://b.example/1', 'https://c.example/1'],
      encryption: { algorithm: 'aes-gcm', key, nonce: '0a0b', ox: 'f'.repeat(64) },
    },
  ]);
});

test('parseImetaTags lets a later tag for the same URL replace the earlier one at its position', () => {
  const records = parseImetaTags([
    ['imeta', 'url a', 'name old'],
    ['imeta', 'url b'],
    ['imeta', 'url a', 'name new'],
  ]);
  expect([...records.values()].map(({ url, name }) => [url, name])).toEqual([
    ['a', 'new'],
    ['b', undefined],
  ]);
});

test('imetaFromTagPairs describes a file message by its tags, and the first of equal tags wins', () => {
  const pairs = [['file-type', 'video/mp4'], ['m', 'x/y'], ['size', '5'], ['size', '6'], ['', 'x'], ['dim']];
  expect(imetaFromTagPairs('HTTPS://a.example/1', pairs)).toEqual({
    url: 'HTTPS://a.example/1',
    mime: 'video/mp4',
    size: '5',
  });
  expect(imetaFromTagPairs('javascript:alert(1)', pairs)).toBeUndefined();
});

test.each([
  ['aes-gcm', key, 'ab', true],
  ['aes-cbc', key, 'ab', false],
  ['aes-gcm', key.slice(2), 'ab', false],
  ['aes-gcm', key, 'abc', false],
  ['aes-gcm', key, '', false],
])('encryption %s with key %s and nonce %s is usable: %s', (algorithm, fileKey, nonce, usable) => {
  expect(isUsableAttachmentEncryption({ algorithm, key: fileKey, nonce })).toBe(usable);
});

test('a profile keeps only the imeta tag of its picture, and an encrypted picture has no plain URL', () => {
  const picture = 'https://a.example/p.png';
  const tag = buildImetaTag([
    ['url', picture],
    ['dim', undefined],
    ['decryption-key', key],
    ['encryption-algorithm', 'aes-gcm'],
  ]);
  const tags = [['imeta', 'url https://a.example/other'], tag, ['alt', 'x'], ['p', key]];
  const metadata = { picture, banner: 'https://a.example/b.png' };
  expect(profileImageImeta(tags, metadata)?.picture?.url).toBe(picture);
  expect(profileImetaTags(metadata, tags)).toEqual([
    ['imeta', `url ${picture}`, `decryption-key ${key}`, 'encryption-algorithm aes-gcm'],
  ]);
  expect(tagsWithoutImeta(tags, new Set(['alt']))).toEqual([['p', key]]);
  expect(unencryptedPictureUrl(tags, metadata)).toBeUndefined();
  expect(unencryptedPictureUrl([], metadata)).toBe(picture);
});

test('matchImetaUrl also matches the normalized form of a URL', () => {
  const record = { url: 'https://A.example' };
  expect([matchImetaUrl('https://A.example', record), matchImetaUrl('https://a.example/', record)]).toEqual([
    record,
    record,
  ]);
  expect(matchImetaUrl('https://b.example/', record)).toBeUndefined();
});
