import { describe, expect, test } from 'vitest';
import {
  contrastRatio,
  hexToHsl,
  hexToRgb,
  hslToHex,
  isDarkColor,
  isHexColor,
  parseHsl,
  rgbOf,
  rgbToHex,
} from './colors.ts';
import { BUILTIN_THEME_COLORS } from './builtin-colors.ts';
import { buildThemePalette, themeCssText, themePaletteCssVars, type PaletteToken } from './palette.ts';
import { THEME_PRESETS } from './presets.ts';

const SURFACES: readonly PaletteToken[] = [
  'background',
  'card',
  'popover',
  'secondary',
  'muted',
  'accent',
  'chrome',
  'chromeDeep',
];

const themes = [
  ...Object.entries(BUILTIN_THEME_COLORS),
  ...Object.entries(THEME_PRESETS).map(([key, { colors }]) => [key, colors] as const),
];

test.each(themes)('text is readable on each surface of the theme %s', (_, colors) => {
  const palette = buildThemePalette(colors);
  const contrast = (surface: PaletteToken) => contrastRatio(rgbOf(palette.foreground), rgbOf(palette[surface]));
  expect(SURFACES.filter((surface) => contrast(surface) < 7)).toEqual([]);
  expect(contrastRatio(rgbOf(palette.primaryForeground), rgbOf(palette.primary))).toBeGreaterThanOrEqual(4.5);
});

describe('buildThemePalette', () => {
  test('darkens the chrome step by step for a light background', () => {
    const { chrome, chromeDeep, chromeDivider, card } = buildThemePalette({
      background: '160 30% 96%',
      text: '165 30% 14%',
      primary: '165 70% 38%',
    });
    expect([card, chrome, chromeDeep, chromeDivider]).toEqual([
      '160 30% 96%',
      '160 38% 90%',
      '160 38% 87%',
      '160 38% 83%',
    ]);
  });

  test('lightens the cards for a dark background and keeps the chrome dark', () => {
    const palette = buildThemePalette({ background: '222 47% 8%', text: '213 31% 91%', primary: '217 91% 60%' });
    expect(palette).toMatchObject({
      card: '222 47% 10%',
      secondary: '222 47% 16%',
      mutedForeground: '213 21.7% 61%',
      border: '217 36.4% 30%',
      primaryForeground: '0 0% 1%',
      accent2: '180 90% 55%',
    });
    expect(isDarkColor(palette.chromeDeep)).toBe(true);
  });

  test('keeps a grey theme grey', () => {
    const palette = buildThemePalette({ background: '0 0% 20%', text: '0 0% 90%', primary: '0 0% 70%' });
    expect(palette.accent2).toBe(palette.primary);
    expect(palette.primaryForeground).toBe('0 0% 1%');
    expect(Object.entries(palette).filter(([, color]) => parseHsl(color).s !== 0)).toEqual([]);
  });
});

test('themeCssText writes the palette as custom properties in a fixed order', () => {
  const colors = BUILTIN_THEME_COLORS.dark;
  const lines = themeCssText(buildThemePalette(colors)).split('\n');
  expect(lines).toHaveLength(29);
  expect(lines.slice(0, 5)).toEqual([
    ':root {',
    '  --background: 0 0% 4%;',
    '  --foreground: 0 0% 94%;',
    '  --card: 0 0% 6%;',
    '  --card-foreground: 0 0% 94%;',
  ]);
  expect(Object.keys(themePaletteCssVars(colors)).slice(-3)).toEqual(['--chrome', '--chrome-deep', '--chrome-divider']);
});

test.each([
  ['abc', true, [170, 187, 204], '#aabbcc'],
  ['#0B57D0', true, [11, 87, 208], '#0b57d0'],
  ['#abcd', false, undefined, undefined],
  ['#12345g', false, undefined, undefined],
])('isHexColor and hexToRgb for %s', (text, valid, rgb, normal) => {
  expect(isHexColor(text)).toBe(valid);
  if (!rgb) return;
  expect(hexToRgb(text)).toEqual(rgb);
  expect(rgbToHex(...hexToRgb(text))).toBe(normal);
});

test('hslToHex and hexToHsl convert a colour back and forth', () => {
  expect(hslToHex('0 0% 100%')).toBe('#ffffff');
  expect(hexToHsl('#0b57d0')).toBe('216.9 90% 42.9%');
  expect(hslToHex(hexToHsl('#0b57d0'))).toBe('#0b57d0');
});
