import { naddrEncode, noteEncode, nprofileEncode, npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { parseSovraGiftSegment, parseSovraGiftUrl, sovraGiftPath, sovraGiftUrl } from './gift-link.ts';

const ANA = 'a'.repeat(64);
const npub = npubEncode(ANA);

test.each([
  ['a link', `https://ostrel.example/gift/${npub}`, ANA],
  ['another address of the program', ` http://localhost:5170/gift/${npub}/?from=mail#top `, ANA],
  ['a whole profile', `https://ostrel.example/gift/${nprofileEncode({ pubkey: ANA, relays: [] })}`, ANA],
  ['another scheme', `ftp://ostrel.example/gift/${npub}`, undefined],
  ['a further segment', `https://ostrel.example/gift/${npub}/more`, undefined],
  ['a path below another', `https://ostrel.example/c/gift/${npub}`, undefined],
  ['a message', `https://ostrel.example/gift/${noteEncode(ANA)}`, undefined],
  ['no giver', 'https://ostrel.example/gift/', undefined],
])('the giver is read from %s', (_, link, giver) => expect(parseSovraGiftUrl(link)).toBe(giver));

test('a part of an address that names nobody is no gift', () => {
  const address = naddrEncode({ kind: 30_023, pubkey: ANA, identifier: 'x' });
  expect([`${npub}/`, '', '%E0%A4%A', address].map(parseSovraGiftSegment)).toEqual([
    ANA,
    undefined,
    undefined,
    undefined,
  ]);
});

test('only a public key has a link', () => {
  expect(parseSovraGiftSegment(sovraGiftPath(ANA)!.slice('/gift/'.length))).toBe(ANA);
  expect([sovraGiftPath('ana'), sovraGiftUrl('ana')]).toEqual([undefined, undefined]);
});
