import { naddrEncode, noteEncode, nprofileEncode, npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { parseSovraGiftSegment, parseSovraGiftUrl, sovraGiftPath, sovraGiftUrl } from './gift-link.ts';

const ANA = 'a'.repeat(64);
const npub = npubEncode(ANA);

test.each([
  ['a gift link', `https://ostrel.example/gift/${npub}`, ANA],
  ['a gift link on another host, with a query', ` http://localhost:5170/gift/${npub}/?from=mail#top `, ANA],
  ['a gift link with an nprofile', `https://ostrel.example/gift/${nprofileEncode({ pubkey: ANA, relays: [] })}`, ANA],
  ['a link with another scheme', `ftp://ostrel.example/gift/${npub}`, undefined],
  ['a link with a further path segment', `https://ostrel.example/gift/${npub}/more`, undefined],
  ['a link below another path', `https://ostrel.example/c/gift/${npub}`, undefined],
  ['a link with a note id', `https://ostrel.example/gift/${noteEncode(ANA)}`, undefined],
  ['a link without a user', 'https://ostrel.example/gift/', undefined],
])('parseSovraGiftUrl for %s', (_, link, giver) => expect(parseSovraGiftUrl(link)).toBe(giver));

test('parseSovraGiftSegment returns undefined for a path segment without a public key', () => {
  const address = naddrEncode({ kind: 30_023, pubkey: ANA, identifier: 'x' });
  expect([`${npub}/`, '', '%E0%A4%A', address].map(parseSovraGiftSegment)).toEqual([
    ANA,
    undefined,
    undefined,
    undefined,
  ]);
});

test('sovraGiftPath and sovraGiftUrl return undefined for an invalid public key', () => {
  expect(parseSovraGiftSegment(sovraGiftPath(ANA)!.slice('/gift/'.length))).toBe(ANA);
  expect([sovraGiftPath('ana'), sovraGiftUrl('ana')]).toEqual([undefined, undefined]);
});
