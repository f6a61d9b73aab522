import { expect, test } from 'vitest';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import { ownFontChoice, themeFontFamily, themeFontFamilyCss } from './theme-fonts.ts';

const policy = { proxy: '' };
const uploaded = { family: 'Evil"} body{display:none', url: 'https://media.example/a.woff2' };
const faces = () => document.getElementById('theme-font-faces')?.textContent?.trim().split('\n') ?? [];

test('a catalog font is declared once, and an uploaded font under a generated name', () => {
  expect(themeFontFamily({ family: 'inter' }, { ownFont: false, policy })).toBe('"Inter"');
  expect(themeFontFamilyCss({ family: 'Inter' }, policy)).toBe('"Inter", system-ui, sans-serif');
  expect(themeFontFamily(uploaded, { ownFont: false, policy })).toBeUndefined();
  expect(faces()).toHaveLength(1);

  expect(themeFontFamily(uploaded, { ownFont: true, policy })).toBe('"ostrel-uploaded-font-1"');
  const other = { family: 'Other', url: 'https://media.example/b.woff2' };
  expect(themeFontFamilyCss(other, policy)).toBe('"ostrel-uploaded-font-2", system-ui, sans-serif');
  expect(themeFontFamilyCss(uploaded, policy)).toContain('font-1"');
  expect(faces()).toEqual([
    expect.stringMatching(/^@font-face{font-family:"Inter";src:url\("https:.*inter.*woff2"\);font-display:swap}$/),
    expect.stringContaining('"ostrel-uploaded-font-1"'),
    expect.stringContaining('"ostrel-uploaded-font-2"'),
  ]);
});

test.each([
  ['a font URL with a private host', { family: 'Home', url: 'https://192.168.0.2/a.woff2' }],
  ['a font URL with another scheme', { family: 'Script', url: 'javascript:alert(1)' }],
  ['an unknown font family without a URL', { family: 'Nowhere' }],
])('themeFontFamilyCss returns undefined for %s', (_, font) =>
  expect(themeFontFamilyCss(font, policy)).toBeUndefined(),
);

test('ownFontChoice drops the uploaded font file of a copied theme', () => {
  const colors = { background: '0 0% 4%', text: '0 0% 94%', primary: '0 0% 90%' };
  const taken: CustomTheme = { colors, font: uploaded, source: { pubkey: 'a'.repeat(64) } };
  expect(ownFontChoice(uploaded, taken)).toBeUndefined();
  expect(ownFontChoice(uploaded, { colors, font: uploaded })).toBe(uploaded);
  expect(ownFontChoice({ ...uploaded, family: 'Lora' }, taken)).toMatchObject({ family: 'Lora' });
});
