import { naddrEncode, npubEncode, nsecEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { encodeInviteFragment } from '#src/community/protocol/invites/invite-fragment.ts';
import { addTargetKey, detectAddTarget } from './detect-add-target.ts';

const KEY = 'ab'.repeat(32);
const naddr = (kind: number, identifier: string, relays?: string[]) =>
  naddrEncode({ kind, pubkey: KEY, identifier, ...(relays && { relays }) });
const invite = `${naddr(33301, '')}#${encodeInviteFragment(new Uint8Array(16).fill(7), ['wss://relay.example'])}`;
const nsec = nsecEncode(new Uint8Array(32).fill(1));

test.each([
  [`nostr:${naddr(39000, 'crew', ['wss://groups.example'])}?invite=XY`, 'group wss://groups.example crew XY'],
  ["groups.example'crew?code=XY", 'group wss://groups.example crew XY'],
  ['https://velk.example/invite/abc', 'workspace https://velk.example abc'],
  [`  https://ostrel.example/invite/${invite} `, /^community naddr1/],
  [invite, /^community naddr1/],
  ['relay.example', 'relay wss://relay.example'],
  ['192.168.1.5:7777', 'relay ws://192.168.1.5:7777'],
  ['localhost:7777', 'relay ws://localhost:7777'],
])('detectAddTarget recognises %.40s', (text, key) => {
  const target = detectAddTarget(text);
  expect(target ? addTargetKey(target) : '').toMatch(key);
});

test.each([
  ['nothing', ' '],
  ['a secret key', nsec],
  ['an upper-case secret key', ` ${nsec.toUpperCase()}`],
  ['a secret key with a trailing character', `${nsec}.`],
  ['a secret key that looks like the host of a group', `${nsec}.example'x`],
  ['a secret key in hex', KEY],
  ['a user’s public key', npubEncode(KEY)],
  ['the address of a user', 'ana@relay.example'],
  ['a group without a relay', naddr(39000, 'crew')],
  ['a web page', 'https://relay.example'],
  ['a word', 'hello'],
  ['a group with a space in its id', "groups.example'my crew"],
])('detectAddTarget returns undefined for %s', (_, text) => expect(detectAddTarget(text)).toBeUndefined());
