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

test('parseAppRelease reads app and version from the identifier, and requires a file', () => {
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
  ['the installed version', {}, {}, '1.4', false],
  ['any version if the installed one is unknown', {}, {}, undefined, false],
  ['a release by an unknown author', { pubkey: 'a'.repeat(64) }, {}, '1.3', false],
  ['a release of another app', { appId: 'org.other' }, {}, '1.3', false],
  ['a beta release', { channel: 'beta' }, {}, '1.3', false],
  ['a release candidate', { version: '1.5.0-rc1' }, {}, '1.3', false],
  ['a file that the release does not list', { assetIds: ['a'.repeat(64)] }, {}, '1.3', false],
  ['a file without a hash', {}, { x: '' }, '1.3', false],
  ['a file without a size', {}, { size: '' }, '1.3', false],
  ['a file that is too large', {}, { size: String(2 ** 30 + 1) }, '1.3', false],
  ['a file with an unencrypted URL', {}, { url: 'http://files.example/ostrel.apk' }, '1.3', false],
  ['a file with credentials in its URL', {}, { url: 'https://me@files.example/ostrel.apk' }, '1.3', false],
  ['a file with an escaped slash in its name', {}, { url: 'https://files.example/..%2Fostrel.apk' }, '1.3', false],
  ['a file for another system', {}, { f: 'linux-x86_64' }, '1.3', false],
])('pickAndroidUpdateAsset offers %s: %5$s', (_, change, fileChange, installed, isOffered) => {
  const file = fileWith(fileChange);
  const picked = pickAndroidUpdateAsset({ ...release, ...change }, file ? [file] : [], installed);
  expect(picked?.hash).toBe(isOffered ? HASH.toLowerCase() : undefined);
});

test('compareVersions sorts the newest first, and newestPerVersion keeps the latest release of each', () => {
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
])('assetLabel for the file %s, the platforms %s and the variant %s returns %s', (file, platforms, variant, label) =>
  expect(assetLabel(file, platforms, variant)).toBe(label),
);

const BOTH = 'x <!-- lang:ru --> Привет <!--lang:en-->\nHello\n';
test.each([
  [BOTH, 'ru-RU', 'Привет'],
  [BOTH, 'de', 'Hello'],
  ['<!--lang:ru-->Привет', 'en', 'Привет'],
  ['Hello', 'ru', 'Hello'],
])('releaseNotesForLocale for %s in %s returns %s', (notes, locale, text) =>
  expect(releaseNotesForLocale(notes, locale)).toBe(text),
);
