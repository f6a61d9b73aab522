import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { useNavigate } from '#src/shell/routes/router.tsx';
import type { AppConfig, CustomTheme } from '#src/core/config/app-config.ts';
import ToasterView from '../ui/toasts/toaster-view.tsx';
import { AppProvider } from './app-provider.tsx';
import { ThemePreviewBar } from './theme-preview-bar.tsx';
import { clearThemePreview, getThemePreview, startThemePreview } from './theme-preview.ts';

const KEY = 'preview-bar-test';
const SELF = 'a'.repeat(64);
const colors = { background: '222 18% 9%', text: '220 14% 92%', primary: '235 80% 68%' };
const taken: CustomTheme = {
  title: 'Night train',
  colors,
  background: { url: 'https://media.example/theirs.png' },
  source: { pubkey: 'b'.repeat(64) },
};
const stored = () => JSON.parse(localStorage.getItem(KEY) ?? '{}') as Partial<AppConfig>;

const Elsewhere = () => {
  const navigate = useNavigate();
  return (
    <button type="button" onClick={() => void navigate('/elsewhere')}>
      Elsewhere
    </button>
  );
};

async function tryOn(theme: CustomTheme, copyMedia = () => Promise.resolve('https://media.example/mine.png')) {
  localStorage.setItem(KEY, JSON.stringify({ theme: 'light' }));
  startThemePreview(theme);
  return render(
    <MemoryRouter>
      <AppProvider storageKey={KEY}>
        <ThemePreviewBar self={SELF} copyMedia={copyMedia} />
        <ToasterView />
        <Elsewhere />
      </AppProvider>
    </MemoryRouter>,
  );
}

afterEach(() => {
  clearThemePreview();
  localStorage.clear();
});

test('another user’s theme is adopted with a copy of its background image, and can be undone', async () => {
  const screen = await tryOn(taken);
  await expect.element(screen.getByText('by Anonymous')).toBeVisible();
  await screen.getByRole('button', { name: 'Use this theme' }).click();
  await expect.element(screen.getByText('Night train by Anonymous')).toBeVisible();
  expect(stored().customTheme).toEqual({ ...taken, background: { url: 'https://media.example/mine.png' } });
  expect(getThemePreview()).toBeUndefined();
  await screen.getByRole('button', { name: 'Undo' }).click();
  await vi.waitFor(() => expect(stored().theme).toBe('light'));
});

test('a background image that can’t be copied keeps its URL, and the reason is shown', async () => {
  const screen = await tryOn(taken, () => Promise.reject(new Error('No server took it.')));
  await screen.getByRole('button', { name: 'Use this theme' }).click();
  await expect.element(screen.getByText('No server took it.')).toBeVisible();
  expect(stored().customTheme).toEqual(taken);
});

test('Escape while the background image is being copied cancels the change of theme', async () => {
  let copied: (url: string) => void = () => {};
  const screen = await tryOn(taken, () => new Promise((resolve) => (copied = resolve)));
  await screen.getByRole('button', { name: 'Use this theme' }).click();
  await userEvent.keyboard('{Escape}');
  await expect.element(screen.getByRole('region', { name: 'Theme preview' })).not.toBeInTheDocument();
  copied('https://media.example/mine.png');
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(stored()).toEqual({ theme: 'light' });
});

test('the user’s own theme shows no author in its preview, which ends with Escape or navigation', async () => {
  const screen = await tryOn({ ...taken, source: { pubkey: SELF } });
  const bar = screen.getByRole('region', { name: 'Theme preview' });
  await expect.element(bar).toBeVisible();
  await expect.element(screen.getByRole('switch')).not.toBeInTheDocument();
  await userEvent.keyboard('{Escape}');
  await expect.element(bar).not.toBeInTheDocument();
  startThemePreview(taken);
  await expect.element(bar).toBeVisible();
  (screen.getByRole('button', { name: 'Elsewhere' }).element() as HTMLElement).click();
  await expect.element(bar).not.toBeInTheDocument();
  expect(stored()).toEqual({ theme: 'light' });
});
