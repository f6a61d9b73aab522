// Applies a theme to the page. The boot script `public/boot/theme.js` does the same before the app has loaded.
import { useLayoutEffect } from 'react';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { nativePlugin } from '#src/core/native/native-plugin.ts';
import { hslToHex, isDarkColor, parseHsl } from './colors.ts';
import { buildThemePalette, themeCssText } from './palette.ts';
import { resolveThemeMode, SYSTEM_DARK_QUERY, themeColorsFor } from './theme-mode.ts';

export type ThemeChoice = Pick<AppConfig, 'theme' | 'customTheme'>;

const STYLE_ID = 'theme-vars';
/** Below this lightness, the phone's status bar gets light text. */
const DARK_STATUS_BAR_LIGHTNESS = 45;

const statusBar = nativePlugin<{ setStyle(options: { style: 'DARK' | 'LIGHT' }): Promise<void> }>('StatusBar');

function applyDocumentTheme(choice: ThemeChoice): void {
  const mode = resolveThemeMode(choice.theme);
  const colors = themeColorsFor(choice);
  const style = styleElement(STYLE_ID);
  const text = themeCssText(buildThemePalette(colors));
  if (style.textContent !== text) style.textContent = text;
  const { classList } = document.documentElement;
  classList.toggle('dark', mode === 'dark' || (mode === 'custom' && isDarkColor(colors.background)));
  classList.toggle('custom', mode === 'custom');
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', hslToHex(colors.background));
  applyStatusBarStyle(colors.background);
}

/** Changes the theme without transitions, because a simultaneous fade of the whole page would flicker. */
export function paintTheme(choice: ThemeChoice): void {
  const still = document.createElement('style');
  still.textContent = '*{transition:none !important}';
  document.head.append(still);
  applyDocumentTheme(choice);
  // Forces the new styles to apply before transitions are enabled again.
  document.body.getBoundingClientRect();
  requestAnimationFrame(() => still.remove());
}

/** Applies the chosen theme, and follows the system's colour scheme if it is "system". */
export function useDocumentTheme({ theme, customTheme }: ThemeChoice): void {
  useLayoutEffect(() => {
    const apply = () => applyDocumentTheme({ theme, ...(customTheme && { customTheme }) });
    apply();
    if (theme !== 'system') return undefined;
    const systemDark = matchMedia(SYSTEM_DARK_QUERY);
    systemDark.addEventListener('change', apply);
    return () => systemDark.removeEventListener('change', apply);
  }, [theme, customTheme]);
}

/** Finds or creates the style element with this id. */
export function styleElement(id: string): HTMLElement {
  const existing = document.getElementById(id);
  if (existing) return existing;
  const created = document.createElement('style');
  created.id = id;
  document.head.append(created);
  return created;
}

function applyStatusBarStyle(background: string): void {
  if (!isNativePlatform()) return;
  const light = parseHsl(background).l >= DARK_STATUS_BAR_LIGHTNESS;
  statusBar.setStyle({ style: light ? 'LIGHT' : 'DARK' }).catch(() => {}); // The status bar then keeps its colour.
}
