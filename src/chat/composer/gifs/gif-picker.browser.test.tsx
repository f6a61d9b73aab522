import '#src/styles/styles.css';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Gif } from '#src/personal/gifs/gif.ts';
import { setReduceEffects } from '#src/shell/gestures/reduced-effects.ts';
import { GifPicker } from './gif-picker.tsx';
import { GifTile } from './gif-tile.tsx';

const onSelect = vi.fn<(gif: Gif) => void>();
const asked: string[] = [];
let answer: (query: string) => Response;
const found = (...ids: string[]) => Response.json({ results: ids.map((i) => ({ i, ti: i, w: 200, h: 200 })) });

beforeEach(async () => {
  await page.viewport(900, 700);
  localStorage.clear();
  asked.length = 0;
  answer = (query) => found(...['Cat', 'Rain', 'Moon'].filter((id) => id.toLowerCase().includes(query)));
  vi.stubGlobal('fetch', async (url: URL) => {
    const query = url.searchParams.get('q') ?? '';
    asked.push(query);
    return answer(query);
  });
});
afterEach(() => {
  setReduceEffects(false);
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

const show = () =>
  render(
    <QueryClientProvider client={new QueryClient({ defaultOptions: { queries: { retry: false } } })}>
      <GifPicker onSelect={onSelect} />
    </QueryClientProvider>,
  );
const button = (name: string) => page.getByRole('button', { name, exact: true });
const search = page.getByRole('searchbox', { name: 'Search GIFverse' });

test('a GIF is searched and chosen by keyboard, with one request for the typed word', async () => {
  await show();
  await expect.element(search).toHaveFocus();
  await expect.element(button('Moon')).toBeInTheDocument();
  await userEvent.keyboard('rain ');
  await expect.element(button('Moon')).not.toBeInTheDocument();
  await expect.element(button('Rain')).toBeInTheDocument();
  await expect.element(page.getByText('Results')).toBeInTheDocument();
  expect(asked).toEqual(['', 'rain']);
  await userEvent.tab();
  while (document.activeElement !== button('Rain').element()) await userEvent.tab();
  await userEvent.keyboard('{Enter}');
  expect(onSelect.mock.calls.map(([gif]) => gif.id)).toEqual(['Rain']);
});

test('the star button adds a favorite without choosing the GIF, and typing returns to the search', async () => {
  await show();
  await button('Favorites').click();
  await expect.element(page.getByText('No favorite GIFs yet')).toBeInTheDocument();
  await button('Favorites').click();
  await button('Cat').hover();
  await button('Add to favorites').first().click();
  await expect.element(button('Remove from favorites')).toBeInTheDocument();
  await button('Favorites').click();
  await expect.element(page.getByText('1 favorite')).toBeInTheDocument();
  await expect.element(button('Moon')).not.toBeInTheDocument();
  expect(onSelect).not.toHaveBeenCalled();
  await search.fill('moon');
  await expect.element(button('Moon')).toBeInTheDocument();
});

test.each([
  ['an empty result', () => found(), 'No GIFs found'],
  ['an unavailable service', () => new Response(null, { status: 503 }), 'Failed to load GIFs'],
])('GifPicker shows a message for %s, and the next search works', async (_, trouble, text) => {
  const whole = answer;
  answer = trouble;
  await show();
  await expect.element(page.getByText(text)).toBeInTheDocument();
  answer = whole;
  await search.fill('cat');
  await expect.element(button('Cat')).toBeInTheDocument();
});

async function recordFilm(): Promise<string> {
  const canvas = document.createElement('canvas');
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
  const data = new Promise<Blob>((resolve) => {
    recorder.ondataavailable = (event) => resolve(event.data);
  });
  recorder.start();
  for (let frame = 0; frame < 5; frame++) {
    canvas.getContext('2d')?.fillRect(frame, 0, 10, 10);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  recorder.stop();
  return URL.createObjectURL(await data);
}

test('with reduced effects, a GIF plays only under the pointer', async () => {
  const gif = { id: 'a', title: 'Cat', url: '', width: 200, height: 200 };
  const previewSources = [{ src: await recordFilm(), type: 'video/webm' }];
  setReduceEffects(true);
  await render(
    <div className="m-20 w-40">
      <GifTile gif={{ ...gif, previewSources }} isFavorite={false} onSelect={onSelect} onToggleFavorite={onSelect} />
    </div>,
  );
  const isPlaying = () => {
    const video = document.querySelector('video');
    return video && video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && !video.paused;
  };
  await expect.poll(isPlaying).toBe(false);
  await button('Cat').hover();
  await expect.poll(isPlaying).toBe(true);
  await userEvent.unhover(button('Cat'));
  await expect.poll(isPlaying).toBe(false);
  setReduceEffects(false);
  await expect.poll(isPlaying).toBe(true);
});
