import '#src/styles/styles.css';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { useLocation } from '#src/shell/routes/router.tsx';
import { GameOverScreen } from './game-over-screen.tsx';
import { startMusic } from './music/start-music.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  document.documentElement.removeAttribute('data-reduce-motion');
});

const Address = () => <output>{useLocation().pathname}</output>;

const show = () =>
  render(
    <MemoryRouter initialEntries={['/c/blocked']}>
      <Address />
      <input aria-label="Elsewhere" />
      <div style={{ height: 700 }}>
        <GameOverScreen title="Nothing to see" />
      </div>
    </MemoryRouter>,
  );

test('the menu appears after a delay, and its keys work unless a text field has the focus', async () => {
  vi.stubGlobal('AudioContext', undefined);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const opened = vi.fn<(item: string | null) => void>();
  const onClick = (event: MouseEvent) => {
    const link = (event.target as Element).closest('a');
    if (!link) return;
    event.preventDefault();
    opened(link.textContent);
  };
  document.addEventListener('click', onClick);
  await show();
  await expect.element(page.getByRole('heading', { name: 'Nothing to see' })).toBeInTheDocument();
  const focused = () => document.activeElement?.textContent;
  const press = async (keys: string) => userEvent.keyboard(keys);

  await press('{Enter}{ArrowDown}');
  expect(page.getByRole('button', { name: 'Quit' }).elements()).toEqual([]);
  expect(opened).not.toHaveBeenCalled();

  vi.advanceTimersByTime(10_000);
  await expect.poll(focused).toBe('Continue');
  await press('{ArrowUp}');
  expect(focused()).toBe('Quit');
  await press('{ArrowDown}');
  expect(focused()).toBe('Continue');
  await press('{Control>}{ArrowDown}{/Control}');
  expect(focused()).toBe('Continue');

  (document.activeElement as HTMLElement).blur();
  await press('{Enter}');
  expect(opened.mock.calls).toEqual([['Continue']]);
  await userEvent.type(page.getByLabelText('Elsewhere'), 'a b{Enter}');
  expect(opened).toHaveBeenCalledOnce();

  await page.getByRole('button', { name: 'Quit' }).click();
  await expect.poll(() => document.querySelector('output')?.textContent).toBe('/');
  document.removeEventListener('click', onClick);
});

test('reduced motion shows the final picture immediately, without animations', async () => {
  vi.stubGlobal('AudioContext', undefined);
  document.documentElement.setAttribute('data-reduce-motion', '');
  await show();
  await expect.element(page.getByRole('button', { name: 'Quit' })).toBeVisible();
  const screen = document.querySelector('.ostrel-wreck')!;
  expect(screen.getAnimations({ subtree: true })).toEqual([]);
  const opacity = (part: string) => getComputedStyle(screen.querySelector(part)!).opacity;
  expect(['.wreck-intact', '.dove-flying', '.dove-perched', '.wreck-title'].map(opacity)).toEqual(['0', '0', '1', '1']);
});

test.each([
  ['starts at its scheduled time', false],
  ['stays silent if the screen is closed before the start', true],
])('the music %s', async (_, leaves) => {
  const RATE = 44_100;
  const LASTS_SECS = 32;
  // Its clock stands still until it is rendered, like on a page that the user hasn't touched yet.
  const output = new OfflineAudioContext(1, LASTS_SECS * RATE, RATE);
  vi.stubGlobal('AudioContext', function AudioContext() {
    return Object.assign(output, { close: async () => {} });
  });
  const start = vi.spyOn(AudioBufferSourceNode.prototype, 'start');
  const stop = startMusic(30);
  await vi.waitFor(() => expect(start).toHaveBeenCalled(), 25_000);
  if (leaves) stop();
  const heard = (await output.startRendering()).getChannelData(0);
  const loudest = (samples: Float32Array) => samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);
  const begin = Math.floor(start.mock.calls[0]![0]! * RATE);
  expect(loudest(heard.subarray(0, begin))).toBe(0);
  expect(loudest(heard.subarray(begin)) > 0.1).toBe(!leaves);
  stop();
});
