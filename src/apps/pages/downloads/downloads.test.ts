import { expect, test } from 'vitest';
import { detectPlatform } from './detect-platform.ts';
import { appImageCommand, artifactTitle } from './release-texts.ts';
import { firstSeaRow, seaMask, seaRow } from './swell/sea.ts';

test.each([
  ['Mozilla/5.0 (Linux; Android 16; Pixel 9)', 5, 'android'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 19_0 like Mac OS X)', 5, 'ios'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 5, 'ios'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 0, 'macos'],
  ['Mozilla/5.0 (Windows NT 10.0; Win64; x64)', 10, 'windows'],
  ['Mozilla/5.0 (X11; CrOS x86_64 16000.0.0)', 0, 'linux'],
  ['Lynx/2.9', 0, undefined],
])('detectPlatform for %s with %i touch points returns %s', (agent, touchPoints, platform) =>
  expect(detectPlatform(agent, touchPoints)).toBe(platform),
);

test.each([
  ['Linux AppImage (x86_64)', 'AppImage', 'x86_64'],
  ['Windows portable (x64)', 'Portable', 'x64'],
  ['macOS (Apple silicon)', 'Apple silicon', ''],
  ['Android APK', 'APK', ''],
  ['macOS', 'macOS', ''],
  ['app.dmg', 'App.dmg', ''],
  ['Linux-tools.bin', 'Linux-tools.bin', ''],
])('artifactTitle of %s is %s %s', (label, title, detail) => expect(artifactTitle(label)).toEqual({ title, detail }));

test('appImageCommand quotes the file name for the shell', () => {
  expect(appImageCommand('a.AppImage')).toBe('chmod +x a.AppImage && ./a.AppImage');
  expect(appImageCommand("a'; rm x")).toBe(String.raw`chmod +x 'a'\''; rm x' && ./'a'\''; rm x'`);
});

test('the sea animation rises with the scroll position, and starts at its first visible row', () => {
  expect([seaMask(0), firstSeaRow(0, 50)]).toEqual(['linear-gradient(transparent 72.0%, #000 90.0%)', 33]);
  expect([seaMask(0.5), firstSeaRow(0.5, 50)]).toEqual(['linear-gradient(transparent 0.0%, #000 18.0%)', 0]);
  const rows = Array.from({ length: 50 }, (_, row) => seaRow(row, 50, 200, 3));
  for (const { foam, water } of rows) {
    expect(water).toMatch(/^[ .,~-]{200}$/);
    expect(foam).toMatch(/^[ ≈]{200}$/);
  }
  expect(rows.some(({ foam }) => foam.includes('≈'))).toBe(true);
});
