import { createHmac, hkdfSync } from 'node:crypto';
import { getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { addRoots, type KnownRoots, NO_ROOTS, type OpenedRoot } from './known-roots.ts';
import { deriveSettingsKeyring, selfDocDescriptors, settingsKeyForEvent } from './settings-keyring.ts';
import { parseSettingsRoot, writeSettingsRoot } from './settings-root.ts';

const ROOT = '0123456789abcdef'.repeat(4);
const keyring = deriveSettingsKeyring(ROOT);

// Every device of an account must find the same documents.
test.each([
  ['settings/read-state-recent', keyring.settings['read-state-recent']],
  ['gif-favorites', keyring.gifFavorites],
  ['gif-favorites/1', keyring.olderGifFavorites[0]!],
  ['dm-conversations/7', keyring.dmConversations[7]!],
])('the key of %s is derived from the root', (label, { pubkey, d }) => {
  const root = Buffer.from(ROOT, 'hex');
  const secretKey = new Uint8Array(hkdfSync('sha256', root, 'corvan-kdf55/w2', label, 32));
  expect(pubkey).toBe(getPublicKey(secretKey));
  expect(d).toBe(createHmac('sha256', root).update(`d:${label}`).digest('hex'));
  expect(settingsKeyForEvent([keyring], { pubkey, tags: [['d', d]] })?.pubkey).toBe(pubkey);
  expect(settingsKeyForEvent([keyring], { pubkey, tags: [['d', 'another']] })).toBeUndefined();
});

test('the phone service gets the keys of the read-state documents only', () => {
  const opened = selfDocDescriptors(keyring).filter(({ readStateKey }) => readStateKey);
  const { settings } = keyring;
  expect(opened.map(({ pubkey }) => pubkey)).toEqual([
    settings['read-state'].pubkey,
    settings['read-state-recent'].pubkey,
    settings['read-state-more'].pubkey,
  ]);
});

test('writeSettingsRoot pads the root to 512 characters', () => {
  const text = writeSettingsRoot(ROOT);
  expect(text).toMatch(/^\{"v":1,"root":"[0-9a-f]{64}","pad":" {422}"\}$/);
  expect(text).toHaveLength(512);
  expect(parseSettingsRoot(text)).toBe(ROOT);
});

test.each([
  ['another version', `{"v":2,"root":"${ROOT}"}`],
  ['a short root', `{"v":1,"root":"${ROOT.slice(1)}"}`],
  ['a list', `[1,"${ROOT}"]`],
  ['text that is not JSON', ROOT],
])('parseSettingsRoot rejects %s', (_, text) => expect(parseSettingsRoot(text)).toBeUndefined());

const opened = (root: string, createdAt: number, eventId = root): OpenedRoot => ({ root, createdAt, eventId });
const [a, b, c, d, e, f] = 'abcdef'.split('').map((root, at) => opened(root, 100 + at)) as OpenedRoot[];
const rootsAfter = (...found: readonly OpenedRoot[][]): KnownRoots =>
  found.reduce((known, roots) => addRoots(known, roots), NO_ROOTS);

test.each<[string, KnownRoots, string, string[]]>([
  ['the newest root', rootsAfter([a!], [b!], [c!]), 'c', ['b', 'a']],
  ['the newest of several roots found together', rootsAfter([a!, c!, b!]), 'c', ['b', 'a']],
  ['the newest root, even if an older one is found later', rootsAfter([c!], [a!]), 'c', ['a']],
  [
    'the root with the lower event id if both have the same time',
    rootsAfter([opened('x', 9, '2')], [opened('y', 9, '1')]),
    'y',
    ['x'],
  ],
  [
    'the newest root, and keeps four previous ones',
    rootsAfter([a!], [b!], [c!], [d!], [e!], [f!]),
    'f',
    ['e', 'd', 'c', 'b'],
  ],
])('addRoots selects %s', (_, { current, previous }, root, others) => {
  expect([current?.root, previous]).toEqual([root, others]);
});
