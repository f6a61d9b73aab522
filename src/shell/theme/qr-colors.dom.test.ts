import { expect, test } from 'vitest';
import { contrastRatio, hexToRgb } from './colors.ts';
import { themePaletteCssVars } from './palette.ts';
import { THEME_PRESETS } from './presets.ts';
import { qrColorsFromTheme } from './qr-colors.ts';

function wear(variables: Record<string, string>) {
  document.documentElement.removeAttribute('style');
  for (const [name, value] of Object.entries(variables)) document.documentElement.style.setProperty(name, value);
}

test('a code can be read in every theme, and without one', () => {
  wear({});
  expect(qrColorsFromTheme()).toEqual({ dark: '#000000', light: '#ffffff' });
  for (const { colors } of Object.values(THEME_PRESETS)) {
    wear(themePaletteCssVars(colors));
    const { dark, light } = qrColorsFromTheme();
    expect(contrastRatio(hexToRgb(dark), hexToRgb(light))).toBeGreaterThanOrEqual(3);
  }
});

test.each([
  ['a pale colour on white is darkened', '0 0% 98%', '50 90% 80%', '#ae9309', '#ffffff'],
  ['a dark theme lends its ground', '250 24% 5%', '267 80% 71%', '#af7af0', '#0b0a10'],
])('%s', (_, background, primary, dark, light) => {
  wear({ '--background': background, '--primary': primary, '--foreground': '0 0% 50%' });
  expect(qrColorsFromTheme()).toEqual({ dark, light });
});
