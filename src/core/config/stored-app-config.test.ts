import { expect, test } from 'vitest';
import { DEFAULT_APP_CONFIG, type AppConfig } from './app-config.ts';
import { parseStoredAppConfig, writeStoredAppConfig } from './stored-app-config.ts';

test.each([['{'], ['null'], ['[1]'], ['"x"'], ['']])('parseStoredAppConfig returns the defaults for %j', (text) => {
  expect(parseStoredAppConfig(text)).toBe(DEFAULT_APP_CONFIG);
});

const colors = { background: '222 18% 9%', text: '0 0% 100%', primary: '258.5 70%  55%' };
const font = { family: 'Inter', url: 'https://fonts.example/inter.woff2' };
const accepted = {
  theme: 'custom',
  customTheme: { title: 'Night', colors, font, source: { pubkey: 'a'.repeat(64) } },
  railLayout: [
    { type: 'item', key: 'dm' },
    { type: 'folder', id: '1', name: 'Work', keys: ['a'] },
  ],
  memberListVisible: false,
  relayMetadata: { relays: [{ url: 'wss://a.example', read: true, write: false }], updatedAt: 7, pubkey: 'p' },
  notifLevels: { 'dm:x': 'mentions' },
  closedDms: { x: { createdAt: 5 } },
  sendOnEnter: { touch: true },
  powDifficulty: 32,
} satisfies Partial<AppConfig>;

test('valid stored settings override the defaults', () => {
  const config = parseStoredAppConfig(JSON.stringify({ ...accepted, unknownSetting: 1 }));
  expect(config).toEqual({ ...DEFAULT_APP_CONFIG, ...accepted });
});

test.each([
  ['theme', 'neon'],
  ['powDifficulty', 40],
  ['powDifficulty', 2.5],
  ['appRelays', ['wss://a.example', 5]],
  ['railLayout', [{ type: 'item', key: 'dm' }, 'other']],
  ['collapsedChannelCategories', { community: 'category' }],
  ['notifLevels', { room: 'loud' }],
  ['pushPrefs', { mentions: true }],
  ['zapsEnabled', 'yes'],
  ['customTheme', { colors: { ...colors, background: '222 18 9' } }],
  ['customTheme', { font }],
])('an invalid %s is dropped without affecting other settings: %j', (field, value) => {
  const config = parseStoredAppConfig(JSON.stringify({ [field]: value, mutedWords: ['kept'] }));
  expect(config).toEqual({ ...DEFAULT_APP_CONFIG, mutedWords: ['kept'] });
});

test('a custom theme with valid colours loses only its invalid parts', () => {
  const customTheme = { colors, font: { family: '' }, titleFont: font, background: { url: 'no address' }, source: {} };
  const config = parseStoredAppConfig(JSON.stringify({ customTheme }));
  expect(config.customTheme).toEqual({ colors, titleFont: font });
});

test('writeStoredAppConfig keeps the settings of a newer build', () => {
  const before = JSON.stringify({ newerSetting: 1, mutedWords: ['old'], powDifficulty: 8 });
  const written: unknown = JSON.parse(writeStoredAppConfig({ ...DEFAULT_APP_CONFIG, mutedWords: [] }, before));
  expect(written).toEqual({ ...DEFAULT_APP_CONFIG, newerSetting: 1, mutedWords: [] });
});
