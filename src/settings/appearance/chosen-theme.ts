import type { CustomTheme } from '#src/core/config/app-config.ts';
import { THEME_PRESETS } from '#src/shell/theme/presets.ts';

/** Two themes with the same signature look alike, whatever they are called. */
export const themeSignature = ({ colors, background, font }: CustomTheme): string =>
  JSON.stringify([
    [colors.background, colors.text, colors.primary],
    background?.url ?? '',
    font?.family ?? '',
    font?.url ?? '',
  ]);

/** The preset that a custom theme is; undefined for one of the person's own. */
export function presetOf(theme: CustomTheme): string | undefined {
  const signature = themeSignature(theme);
  return Object.keys(THEME_PRESETS).find((key) => {
    const preset = THEME_PRESETS[key];
    return preset && themeSignature({ colors: preset.colors }) === signature;
  });
}
