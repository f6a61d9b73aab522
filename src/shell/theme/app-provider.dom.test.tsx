import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppConfig, CustomTheme } from '#src/core/config/app-config.ts';
import { useAppContext, type AppContextValue } from '#src/core/config/app-context.ts';
import { installPhoneShell, type ScriptedPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { AppProvider } from './app-provider.tsx';
import { clearThemePreview, startThemePreview } from './theme-preview.ts';
import { onThemeEdit } from './theme-edits.ts';
import { useTheme } from './use-theme.ts';

// Images can't be decoded in this environment.
vi.mock('#src/core/media/use-opened-picture.ts', () => ({ useDrawableSrc: (url?: string) => url }));

const KEY = 'app-provider-test';
const YELLOW: CustomTheme = { colors: { background: '60 100% 44%', text: '0 0% 8%', primary: '210 80% 40%' } };

let root: Root;
let shell: ScriptedPhoneShell | undefined;
let settings: AppContextValue;
let theme: ReturnType<typeof useTheme>;

function Probe() {
  const [context, themes] = [useAppContext(), useTheme()];
  // oxlint-disable-next-line react/globals
  [settings, theme] = [context, themes];
  return null;
}

function start(stored: Partial<AppConfig>): void {
  localStorage.setItem(KEY, JSON.stringify(stored));
  act(() =>
    root.render(
      <AppProvider storageKey={KEY}>
        <Probe />
      </AppProvider>,
    ),
  );
}

const stored = (): AppConfig => JSON.parse(localStorage.getItem(KEY) ?? '{}') as AppConfig;
const page = document.documentElement;
const themeVars = () => document.getElementById('theme-vars')?.textContent;

beforeEach(() => {
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  act(() => root.unmount());
  act(clearThemePreview);
  shell?.remove();
  localStorage.clear();
  page.removeAttribute('style');
  vi.restoreAllMocks();
});

test('a chosen theme is applied, stored and reported to onThemeEdit', () => {
  start({ theme: 'dark' });
  expect(page.className).toBe('dark');
  const edits: unknown[] = [];
  const stop = onThemeEdit((choice) => edits.push(choice));
  act(() => theme.applyCustomTheme(YELLOW));
  expect([page.className, stored().theme, stored().customTheme]).toEqual(['custom', 'custom', YELLOW]);
  act(() => theme.setTheme('light'));
  expect([page.className, themeVars()]).toEqual(['', expect.stringContaining('--background: 0 0% 98%;')]);
  expect(edits).toEqual([
    { theme: 'custom', customTheme: YELLOW },
    { theme: 'light', customTheme: YELLOW },
  ]);
  stop();
});

test('the theme "system" follows the platform, also while the page is open', () => {
  const listeners = new Set<() => void>();
  const platform = { matches: false };
  vi.spyOn(window, 'matchMedia').mockImplementation(
    () =>
      ({
        get matches() {
          return platform.matches;
        },
        addEventListener: (_: string, listener: () => void) => listeners.add(listener),
        removeEventListener: (_: string, listener: () => void) => listeners.delete(listener),
      }) as unknown as MediaQueryList,
  );
  start({ theme: 'system' });
  expect(page.className).toBe('');
  platform.matches = true;
  for (const listener of listeners) listener();
  expect(page.className).toBe('dark');
});

test('a theme preview changes the page but no setting', () => {
  start({ theme: 'light' });
  act(() => startThemePreview({ colors: { background: '222 18% 9%', text: '220 14% 92%', primary: '235 80% 68%' } }));
  expect([page.className, settings.getConfig().theme, stored().theme]).toEqual(['dark custom', 'light', 'light']);
  act(clearThemePreview);
  expect(page.className).toBe('');
});

test.each([
  [1_000, '400px'],
  [180.4, '180px'],
  [undefined, ''],
])('the stored channel list width %s is applied as "%s"', (channelListWidth, width) => {
  start({ ...(channelListWidth && { channelListWidth }) });
  expect(page.style.getPropertyValue('--channel-list-w')).toBe(width);
});

test.each([
  ['https://media.example/wall".png', 'url("https://media.example/wall%22.png")'],
  ['https://192.168.1.5/wall.png', ''],
])('the theme background %s is applied only if its host is public', (url, image) => {
  start({ theme: 'custom', customTheme: { ...YELLOW, background: { url, mode: 'tile' } } });
  expect(page.style.getPropertyValue('--theme-bg-image')).toBe(image);
  expect(page.classList.contains('theme-bg')).toBe(image !== '');
});

test('the iOS status bar follows the theme, and zaps are off there without changing the stored setting', () => {
  const setStyle = vi.fn<(options: unknown) => void>();
  shell = installPhoneShell('ios', { StatusBar: { setStyle } });
  start({ theme: 'custom', customTheme: YELLOW, zapsEnabled: true });
  expect(page.className).toBe('custom');
  expect(setStyle).toHaveBeenLastCalledWith({ style: 'DARK' });
  expect(settings.getConfig().zapsEnabled).toBe(false);
  act(() => settings.updateConfig({ ...settings.getConfig(), mutedWords: ['x'] }));
  expect([stored().zapsEnabled, stored().mutedWords]).toEqual([true, ['x']]);
});
