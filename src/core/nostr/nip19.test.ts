import { decode, nprofileEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { parseAddressCoordinate, safeNaddrEncode, safeNeventEncode, safeNpubEncode, toHexPubkey } from './nip19.ts';

const KEY = '3bf0c63fcb93463407af97a5e5ee64fa883d107ef9e558472c4eb9aaaefa459d';
const NPUB = 'npub180cvv07tjdrrgpa0j7j7tmnyl2yr6yr7l8j4s3evf6u64th6gkwsyjh6w6';
const address = { kind: 30023, pubkey: KEY, identifier: 'my:article' };

test.each([
  [`30023:${KEY}:my:article`, address],
  [`30023:${KEY}:`, { ...address, identifier: '' }],
  [`:${KEY}:x`, { ...address, kind: 0, identifier: 'x' }],
  [`30023:${KEY}`, undefined],
  [`x:${KEY}:x`, undefined],
  [`30023:${KEY.toUpperCase()}:x`, undefined],
  [undefined, undefined],
])('parseAddressCoordinate(%j)', (text, expected) => expect(parseAddressCoordinate(text)).toEqual(expected));

test.each([
  [` ${KEY.toUpperCase()} `, KEY],
  [NPUB, KEY],
  [nprofileEncode({ pubkey: KEY, relays: ['wss://a.example'] }), KEY],
  [safeNeventEncode({ id: KEY }) ?? '', undefined],
  [NPUB.slice(0, -1), undefined],
  ['', undefined],
])('toHexPubkey(%j) is %j', (text, key) => expect(toHexPubkey(text)).toBe(key));

test('the encoders omit an invalid author, and return undefined for an invalid key', () => {
  expect(safeNpubEncode(KEY)).toBe(NPUB);
  expect(decode(safeNeventEncode({ id: KEY, author: 'abc', kind: 1 }) ?? '').data).toMatchObject({ id: KEY, kind: 1 });
  expect(decode(safeNaddrEncode(address) ?? '').data).toMatchObject(address);
  expect([
    safeNpubEncode('abc'),
    safeNeventEncode({ id: 'abc' }),
    safeNaddrEncode({ ...address, pubkey: 'abc' }),
    safeNaddrEncode({ ...address, identifier: 'é'.repeat(128) }),
  ]).toEqual([undefined, undefined, undefined, undefined]);
});
