import { expect, test } from 'vitest';
import { RELEASE_APP_ID, RELEASE_AUTHORS } from '#src/core/config/build-config.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import {
  assetLabel,
  compareVersions,
  newestPerVersion,
  parseAppRelease,
  parseReleaseAsset,
  pickAndroidUpdateAsset,
  releaseNotesForLocale,
  type AppRelease,
  type ReleaseAsset,
} from './app-releases.ts';

const FILE_ID = 'f'.repeat(64);
const HASH = 'AB'.repeat(32);
const eventOf = (kind: number, tags: string[][], more: Partial<NostrEvent> = {}): NostrEvent =>
  ({ id: FILE_ID, pubkey: RELEASE_AUTHORS[0], created_at: 1, kind, tags, content: '', sig: '', ...more }) as NostrEvent;

const release = parseAppRelease(
  eventOf(30063, [
    ['d', `${RELEASE_APP_ID}@1.4.0`],
    ['e', FILE_ID],
  ]),
)!;
const FILE_TAGS = {
  url: 'https://files.example/ostrel.apk',
  x: HASH,
  size: String(2 ** 30),
  f: 'android-arm64',
};
const fileWith = (change: Partial<typeof FILE_TAGS> = {}): ReleaseAsset | undefined =>
  parseReleaseAsset(eventOf(3063, Object.entries({ ...FILE_TAGS, ...change })));

test('a release is known by its address alone', () => {
  expect(release).toMatchObject({ appId: RELEASE_APP_ID, version: '1.4.0', channel: 'main', assetIds: [FILE_ID] });
  expect(
    parseAppRelease(
      eventOf(30063, [
        ['d', '@1.4.0'],
        ['e', FILE_ID],
      ]),
    ),
  ).toBeUndefined();
  expect(parseAppRelease(eventOf(30063, [['d', 'app@1.4.0']]))).toBeUndefined();
});

test.each<[string, Partial<AppRelease>, Partial<typeof FILE_TAGS>, string | undefined, boolean]>([
  ['a later version', {}, {}, '1.3.9', true],
  ['the version that runs', {}, {}, '1.4', false],
  ['any, when nobody knows which version runs', {}, {}, undefined, false],
  ['one by somebody else', { pubkey: 'a'.repeat(64) }, {}, '1.3', false],
  ['another program', { appId: 'org.other' }, {}, '1.3', false],
  ['one for testers', { channel: 'beta' }, {}, '1.3', false],
  ['a candidate', { version: '1.5.0-rc1' }, {}, '1.3', false],
  ['a file that the release does not name', { assetIds: ['a'.repeat(64)] }, {}, '1.3', false],
  ['a file without its hash', {}, { x: '' }, '1.3', false],
  ['a file without its size', {}, { size: '' }, '1.3', false],
  ['a file that is too large', {}, { size: String(2 ** 30 + 1) }, '1.3', false],
  ['a file without encryption on its way', {}, { url: 'http://files.example/ostrel.apk' }, '1.3', false],
  ['a file behind a login', {}, { url: 'https://me@files.example/ostrel.apk' }, '1.3', false],
  ['a file with a way out of its folder', {}, { url: 'https://files.example/..%2Fostrel.apk' }, '1.3', false],
  ['a file for another system', {}, { f: 'linux-x86_64' }, '1.3', false],
])('Android is offered %s: %5$s', (_, change, fileChange, installed, isOffered) => {
  const file = fileWith(fileChange);
  const picked = pickAndroidUpdateAsset({ ...release, ...change }, file ? [file] : [], installed);
  expect(picked?.hash).toBe(isOffered ? HASH.toLowerCase() : undefined);
});

test('versions stand in their order, each with the last word on it', () => {
  const versions = ['1.9', 'v1.10', '1.0.0-beta', '1.0.0', '1.0.0-alpha'];
  expect(versions.toSorted(compareVersions)).toEqual(['v1.10', '1.9', '1.0.0', '1.0.0-beta', '1.0.0-alpha']);
  expect(compareVersions('1.2', '1.2.0')).toBe(0);
  const [first, second] = [release, { ...release, createdAt: 2 }];
  expect(newestPerVersion([first, second, first])).toEqual([second]);
});

test.each([
  ['a.AppImage', [], undefined, 'Linux AppImage (x86_64)'],
  ['a.deb', ['linux-aarch64'], undefined, 'Debian / Ubuntu package (aarch64)'],
  ['a.exe', ['windows-x86_64'], 'portable', 'Windows portable (x64)'],
  ['a.exe', ['windows-arm64'], undefined, 'Windows installer (arm64)'],
  ['a.dmg', ['darwin-aarch64'], undefined, 'macOS (Apple silicon)'],
  ['a.bin', [], undefined, 'a.bin'],
])('%s for %s (%s) is called %s', (file, platforms, variant, label) =>
  expect(assetLabel(file, platforms, variant)).toBe(label),
);

const BOTH = 'x <!-- lang:ru --> Привет <!--lang:en-->\nHello\n';
test.each([
  [BOTH, 'ru-RU', 'Привет'],
  [BOTH, 'de', 'Hello'],
  ['<!--lang:ru-->Привет', 'en', 'Привет'],
  ['Hello', 'ru', 'Hello'],
])('%s is for %s: %s', (notes, locale, text) => expect(releaseNotesForLocale(notes, locale)).toBe(text));
