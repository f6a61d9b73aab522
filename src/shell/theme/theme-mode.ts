import type { AppConfig, ThemeColors } from '#src/core/config/app-config.ts';
import { isDarkColor } from './colors.ts';
import { BUILTIN_THEME_COLORS } from './builtin-colors.ts';

export const SYSTEM_DARK_QUERY = '(prefers-color-scheme: dark)';

/** Resolves "system" to the system's preference. */
export function resolveThemeMode(theme: AppConfig['theme']): Exclude<AppConfig['theme'], 'system'> {
  if (theme !== 'system') return theme;
  return typeof matchMedia === 'undefined' || matchMedia(SYSTEM_DARK_QUERY).matches ? 'dark' : 'light';
}

export function themeColorsFor({ theme, customTheme }: Pick<AppConfig, 'theme' | 'customTheme'>): ThemeColors {
  const mode = resolveThemeMode(theme);
  return mode === 'custom' ? (customTheme?.colors ?? BUILTIN_THEME_COLORS.dark) : BUILTIN_THEME_COLORS[mode];
}

/** The mode that is currently displayed, for content with separate light and dark versions. */
export function currentThemeMode(): 'light' | 'dark' {
  if (typeof document === 'undefined') return 'dark';
  const background = getComputedStyle(document.documentElement).getPropertyValue('--background').trim();
  return !background || isDarkColor(background) ? 'dark' : 'light';
}
