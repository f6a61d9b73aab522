import { utf8ToBytes } from '@noble/hashes/utils.js';
import { encrypt, getConversationKey } from 'nostr-tools/nip44';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { bumpRevisions } from './bump-revisions.ts';
import { serializeFragment } from './fragment-text.ts';
import { joinMaterialFromCommunity } from './join-material.ts';
import { mergeCommunityLists } from './merge-community-lists.ts';
import { communityListFragments, encryptedFragmentSize, FRAGMENT_BYTE_BUDGET } from './pack-fragments.ts';
import { decodeCommunityListFragments, parseCommunityListFragment } from './parse-fragment.ts';
import type { CommunityList, CommunityListEntry, JoinMaterial, RetiredKey } from './types.ts';

const OWNER = 'a'.repeat(64) as Pubkey;
const hex = (number: number): string => number.toString(16).padStart(64, '0');
const sk = generateSecretKey();
const conversationKey = getConversationKey(sk, getPublicKey(sk));

function newEntry(more: Partial<JoinMaterial> = {}): CommunityListEntry {
  const { community } = freshCommunity('Tavern', OWNER, ['wss://relay.example']);
  const current = { ...joinMaterialFromCommunity(community), ...more };
  return { community_id: community.idHex, seed: current, current, added_at: 1 };
}
const listOf = (...entries: readonly CommunityListEntry[]): CommunityList =>
  mergeCommunityLists({ entries, tombstones: [] }, { entries: [], tombstones: [] });
const textsOf = (list: CommunityList) => communityListFragments(list).map(serializeFragment);
const readBack = (list: CommunityList) => decodeCommunityListFragments(textsOf(list).map(parseCommunityListFragment));
const retiredKeys = (count: number): RetiredKey[] =>
  Array.from({ length: count }, (_, epoch) => ({ epoch, key: hex(epoch + 1), retired_at: 1_700_000_000 })).toReversed();

test('serializeFragment writes known fields in a fixed order, and unknown ones sorted by name', () => {
  const id = hex(1);
  const current = {
    z: { b: 1, a: 2 },
    name: 'Ä',
    community_id: id,
    owner: hex(2),
    owner_salt: hex(3),
    community_root: hex(4),
    root_epoch: 0,
    channels: [{ name: 'x'.repeat(43), id: hex(5), epoch: 1, key: hex(6) }],
    relays: [],
  };
  const entry = { invite_ref: 'i', current, seed: { ...current, name: 'before' }, community_id: id, added_at: 7 };
  const text = serializeFragment({ tombstones: [], entries: [entry], frags: 1 });
  const key = (last: string) => `"${'A'.repeat(42)}${last}"`;
  expect(text).toBe(
    `{"frags":1,"entries":[{"community_id":${key('E')},"current":{"owner":${key('I')},"owner_salt":${key('M')},` +
      `"community_root":${key('Q')},"root_epoch":0,"channels":[{"id":${key('U')},"key":${key('Y')},"epoch":1,` +
      `"name":"${'x'.repeat(43)}"}],"name":"Ä","z":{"a":2,"b":1}},"added_at":7,"invite_ref":"i"}]}`,
  );
  expect(parseCommunityListFragment(text).entries).toEqual([{ ...entry, seed: current }]);
});

const entryText = JSON.stringify({
  community_id: 'c',
  added_at: 1,
  current: { owner: '', owner_salt: '', community_root: '', root_epoch: 0, name: '' },
});
test.each([
  ['{"frags"', 'fragment is not JSON'],
  ['[]', 'fragment is not an object'],
  ['{"frags":-0}', 'frags is not an unsigned integer'],
  ['{"frags":1,"entries":{}}', 'entries is not an array'],
  [
    `{"frags":1,"entries":[${entryText.replace('"root_epoch":0', '"root_epoch":0,"rev":-1')}]}`,
    'entry.current.rev is not an unsigned integer',
  ],
  [
    `{"frags":1,"entries":[${entryText.replace('"name"', '"channels":[{"id":"a","name":"b"}],"name"')}]}`,
    'channel.epoch is not an unsigned integer',
  ],
  [
    `{"frags":1,"entries":[${entryText.replace('"name"', '"relays":[1],"name"')}]}`,
    'entry.current.relays[] is not a string',
  ],
  [
    '{"frags":1,"tombstones":[{"community_id":"a","removed_at":1.5}]}',
    'tombstone.removed_at is not an unsigned integer',
  ],
])('parseCommunityListFragment rejects %s: %s', (text, message) => {
  expect(() => parseCommunityListFragment(text)).toThrow(new Error(message));
});

test('a list with invalid join material cannot be serialized', () => {
  const broken = { community_root: undefined } as unknown as Partial<JoinMaterial>;
  expect(() => textsOf(listOf(newEntry(broken)))).toThrow('malformed join material');
});

test.each([1, 32, 33, 256, 257, 1_000, 40_960, 40_961, 65_535])(
  'encryptedFragmentSize is exact for a text of %i bytes',
  (length) => {
    expect(encryptedFragmentSize(length)).toBe(encrypt('x'.repeat(length), conversationKey).length + 320);
  },
);

test('a long list is split into fragments within the byte budget, and read back completely', () => {
  const entries = Array.from({ length: 40 }, () => newEntry({ held_roots: retiredKeys(30) }));
  const list = { ...listOf(...entries), tombstones: [{ community_id: hex(9), removed_at: 5 }], theme: 'dark' };
  const texts = textsOf(list);
  expect(texts.length).toBeGreaterThan(2);
  for (const text of texts) expect(encryptedFragmentSize(utf8ToBytes(text).length)).toBeLessThan(FRAGMENT_BYTE_BUDGET);
  expect(texts.every((text) => text.startsWith(`{"frags":${texts.length},`))).toBe(true);
  expect(readBack(list)).toEqual(list);
});

test.each<[string, Partial<JoinMaterial>, Partial<JoinMaterial> | undefined]>([
  ['roots', { root_epoch: 1_500, held_roots: retiredKeys(1_500) }, undefined],
  [
    'keys of one channel',
    { channels: [{ id: hex(1), name: 'a', epoch: 1_500, key: hex(0), priors: retiredKeys(1_500) }] },
    undefined,
  ],
  [
    'channels',
    {
      channels: retiredKeys(900)
        .map(({ key }) => ({ id: key, name: 'a'.repeat(40), epoch: 0, key }))
        .toReversed(),
    },
    undefined,
  ],
  [
    'keys of many channels',
    {
      channels: retiredKeys(31)
        .map(({ key }) => ({ id: key, name: 'a', epoch: 25, key, priors: retiredKeys(25) }))
        .toReversed(),
    },
    undefined,
  ],
  [
    'roots in its current and first join material',
    { root_epoch: 1_500, held_roots: retiredKeys(1_500) },
    { root_epoch: 400, community_root: hex(401), held_roots: retiredKeys(400) },
  ],
])('a community with too many %s for one fragment is split over several', (_, current, first) => {
  const entry = newEntry(current);
  const list = listOf(first ? { ...entry, seed: { ...entry.current, ...first } } : entry);
  const texts = textsOf(list);
  expect(texts.length).toBeGreaterThan(1);
  for (const text of texts) expect(encryptedFragmentSize(utf8ToBytes(text).length)).toBeLessThan(FRAGMENT_BYTE_BUDGET);
  const read = readBack(list);
  expect(read.entries).toHaveLength(1);
  expect(read.entries[0]?.current).toMatchObject(current);
  // All devices must write identical texts, or they would correct each other for ever.
  expect(textsOf(read)).toEqual(texts);
  expect(textsOf(bumpRevisions(read, mergeCommunityLists(list, read)))).toEqual(texts);
});
