import { expect, test } from 'vitest';
import { contrastRatio, hexToRgb } from './colors.ts';
import { themePaletteCssVars } from './palette.ts';
import { THEME_PRESETS } from './presets.ts';
import { qrColorsFromTheme } from './qr-colors.ts';

function wear(variables: Record<string, string>) {
  document.documentElement.removeAttribute('style');
  for (const [name, value] of Object.entries(variables)) document.documentElement.style.setProperty(name, value);
}

test('qrColorsFromTheme returns colours with enough contrast in every theme and without one', () => {
  wear({});
  expect(qrColorsFromTheme()).toEqual({ dark: '#000000', light: '#ffffff' });
  for (const { colors } of Object.values(THEME_PRESETS)) {
    wear(themePaletteCssVars(colors));
    const { dark, light } = qrColorsFromTheme();
    expect(contrastRatio(hexToRgb(dark), hexToRgb(light))).toBeGreaterThanOrEqual(3);
  }
});

test.each([
  ['darkens a pale primary colour on a light background', '0 0% 98%', '50 90% 80%', '#ae9309', '#ffffff'],
  ['uses the background of a dark theme', '250 24% 5%', '267 80% 71%', '#af7af0', '#0b0a10'],
])('qrColorsFromTheme %s', (_, background, primary, dark, light) => {
  wear({ '--background': background, '--primary': primary, '--foreground': '0 0% 50%' });
  expect(qrColorsFromTheme()).toEqual({ dark, light });
});
