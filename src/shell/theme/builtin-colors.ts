// Separate from the presets, because every start needs these.
import type { ThemeColors } from '#src/core/config/app-config.ts';

export const BUILTIN_THEME_COLORS: Readonly<Record<'light' | 'dark', ThemeColors>> = {
  light: { background: '0 0% 98%', text: '0 0% 8%', primary: '0 0% 12%' },
  dark: { background: '0 0% 4%', text: '0 0% 94%', primary: '0 0% 90%' },
};
