import { naddrEncode, neventEncode, noteEncode, nprofileEncode, npubEncode, nsecEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { groupRoutePath, parseGroupAddress } from './group-address.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { isNsiteLink } from './nsite-link.ts';
import { parseVelkInviteLink } from './velk-invite-link.ts';

const KEY = 'ab'.repeat(32);
const site = (kind: number, identifier: string) => naddrEncode({ kind, pubkey: KEY, identifier });
const ZEROS = '0'.repeat(50);

const ID = 'cd'.repeat(32);
const relays = ['wss://a.example', 'wss://b.example'];
const addr = { kind: 35128, pubkey: KEY, identifier: 'ü'.repeat(100) };

test.each([
  [npubEncode(KEY), { kind: 'profile', pubkey: KEY }],
  [npubEncode(KEY).toUpperCase(), { kind: 'profile', pubkey: KEY }],
  [nprofileEncode({ pubkey: KEY, relays }), { kind: 'profile', pubkey: KEY, relays }],
  [noteEncode(ID), { kind: 'event', eventId: ID }],
  [neventEncode({ id: ID, relays, author: KEY, kind: 1 }), { kind: 'event', eventId: ID, relays, author: KEY }],
  [naddrEncode({ ...addr, relays }), { kind: 'addr', addr, relays }],
])('parseNostrId decodes %.12s, and rejects it with any wrong letter', (text, id) => {
  expect(parseNostrId(text)).toEqual(id);
  for (let at = 0; at < text.length; at++) {
    const slip = text[at]?.toLowerCase() === 'q' ? 'p' : 'q';
    expect(parseNostrId(text.slice(0, at) + slip + text.slice(at + 1))).toBeUndefined();
  }
});

test.each([
  ['a secret key', nsecEncode(new Uint8Array(32).fill(1))],
  ['a key of the wrong length', npubEncode(KEY.slice(2))],
  ['an event without an id', naddrEncode({ ...addr, relays }).replace('naddr', 'nevent')],
  ['an id in mixed upper and lower case', `N${npubEncode(KEY).slice(1)}`],
  ['an incomplete id', npubEncode(KEY).slice(0, 30)],
  ['only a prefix', 'npub1'],
])('parseNostrId rejects %s', (_, text) => expect(parseNostrId(text)).toBeUndefined());

test.each([
  [npubEncode(KEY), true],
  [noteEncode(KEY), false],
  [site(15128, ''), true],
  [site(35128, 'blog'), true],
  [site(35128, ''), false],
  [site(1, ''), false],
  [`v${ZEROS}`, true],
  [`v${'z'.repeat(50)}`, false],
  [`${ZEROS}blog`, true],
  [ZEROS, false],
  [`${ZEROS}${'a'.repeat(64)}`, false],
  [`${'z'.repeat(50)}blog`, false],
  [`0-${'0'.repeat(58)}`, false],
  [`${ZEROS}blog:80`, false],
  [`a@${ZEROS}blog`, false],
  [`${ZEROS}blog/${'a'.repeat(8192)}`, false],
])('isNsiteLink(nsite://%s) returns %s', (host, valid) => expect(isNsiteLink(`nsite://${host}`)).toBe(valid));

test.each([
  [
    'https://velk.example:81/invite/a%2Fb',
    { host: 'velk.example:81', code: 'a/b', relayUrl: 'wss://velk.example:81', origin: 'https://velk.example:81' },
  ],
  [
    'http://a.example/invite/b?r=relay.example',
    { host: 'relay.example', code: 'b', relayUrl: 'wss://relay.example', origin: 'https://relay.example' },
  ],
  [
    'https://a.example/invite/b?r=http://relay.example',
    { host: 'relay.example', code: 'b', relayUrl: 'ws://relay.example', origin: 'http://relay.example' },
  ],
  ['https://a.example/invite/b?r=a%20b', undefined],
  ['https://a.example/invite/%E0%A4%A', undefined],
  ['https://a.example/invite/b/c', undefined],
  [`https://a.example/invite/${site(33301, '')}`, undefined],
  ['ftp://a.example/invite/b', undefined],
])('parseVelkInviteLink(%s)', (url, invite) => expect(parseVelkInviteLink(url)).toEqual(invite));

test.each([
  ["relay.example'general?code=abc#x", { relay: 'wss://relay.example', groupId: 'general', inviteCode: 'abc' }],
  ["wss://relay.example'a%2Fb", { relay: 'wss://relay.example', groupId: 'a/b' }],
  ["relay.example'", undefined],
  ["'general", undefined],
  ["relay.example'a b", undefined],
  ["relay.example'%zz", undefined],
  ["ftp://relay.example'a", undefined],
])('parseGroupAddress(%s)', (text, group) => expect(parseGroupAddress(text)).toEqual(group));

test('groupRoutePath keeps the invite code, even with an invalid character', () => {
  const group = parseGroupAddress("relay.example'a/b") ?? parseGroupAddress("relay.example'a%2Fb");
  expect(group && groupRoutePath({ ...group, inviteCode: 'x y\uD800' })).toBe(
    '/s/relay.example/a%2Fb?invite=x%20y%EF%BF%BD',
  );
});
