import type { CustomTheme, ThemeSource } from '#src/core/config/app-config.ts';
import { themeSignature } from '#src/personal/themes/theme-signature.ts';
import { THEME_PRESETS } from '#src/shell/theme/presets.ts';

/** The preset with the colours of a custom theme; undefined if there is none. */
export function presetOf(theme: CustomTheme): string | undefined {
  const signature = themeSignature(theme);
  return Object.keys(THEME_PRESETS).find((key) => {
    const preset = THEME_PRESETS[key];
    return preset && themeSignature({ colors: preset.colors }) === signature;
  });
}

/**
 * The theme of the library that is in use. A copy of another user's theme still counts as the same one if only its font
 * was changed.
 */
export function libraryThemeOf<Theme extends CustomTheme>(
  theme: CustomTheme,
  library: readonly Theme[],
): Theme | undefined {
  const signature = themeSignature(theme);
  const colors = themeSignature({ colors: theme.colors });
  return (
    library.find((saved) => themeSignature(saved) === signature) ??
    library.find(
      (saved) => isSameSource(saved.source, theme.source) && themeSignature({ colors: saved.colors }) === colors,
    )
  );
}

const isSameSource = (one: ThemeSource | undefined, other: ThemeSource | undefined): boolean =>
  one !== undefined && one.pubkey === other?.pubkey && (one.identifier ?? '') === (other.identifier ?? '');
