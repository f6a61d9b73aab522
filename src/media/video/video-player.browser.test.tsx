import '#src/styles/styles.css';
import { beforeAll, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { Lightbox } from '../lightbox/lightbox.tsx';
import { ChatImageMenuContext } from '../menu/chat-image-menu.ts';
import { recordFilm } from './film.fixture.ts';
import { VideoPlayer, type VideoPlayerProps } from './video-player.tsx';

const FILM = 'https://films.example/green.mp4';
const UNKNOWN_FILM = 'https://films.example/unknown.mp4';
beforeAll(async () => {
  const film = await recordFilm();
  for (const url of [FILM, UNKNOWN_FILM]) rememberAttachmentBlob(url, undefined, film);
});

async function show(props: Partial<VideoPlayerProps> = {}) {
  const screen = await render(
    <AppProvider storageKey="video-test">
      <VideoPlayer src={FILM} {...props} />
      <p>below</p>
    </AppProvider>,
  );
  const video = async () => {
    await vi.waitFor(() => expect(screen.container.querySelector('video')?.readyState).toBeGreaterThan(1));
    return screen.container.querySelector('video')!;
  };
  return { screen, video };
}

test('a video can be played, muted and changed in volume by keyboard', async () => {
  const { screen, video } = await show({ dim: '640x360' });
  const film = await video();
  await userEvent.tab();
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(film.paused).toBe(false));

  const volume = screen.getByRole('slider', { name: 'Volume' });
  (volume.element() as HTMLElement).focus();
  await userEvent.keyboard('{End}{ArrowLeft}{ArrowLeft}');
  expect(film.volume).toBeCloseTo(0.96);
  await userEvent.keyboard('{Home}');
  expect(film.muted).toBe(true);
  await screen.getByRole('button', { name: 'Unmute' }).click();
  expect([film.muted, film.volume]).toEqual([false, expect.closeTo(0.96)]);
  await screen.getByRole('button', { name: 'Pause' }).click();
  expect(film.paused).toBe(true);
});

test('hidden video controls don’t intercept touches', async () => {
  const { screen, video } = await show({ dim: '640x360' });
  const film = await video();
  await screen.getByRole('button', { name: 'Play' }).click();
  await expect.element(screen.getByRole('button', { name: 'Mute' })).toBeVisible();
  const { left, top } = screen.getByRole('button', { name: 'Mute' }).element().getBoundingClientRect();
  (document.activeElement as HTMLElement).blur();
  await expect.poll(() => document.elementFromPoint(left + 5, top + 5)).toBe(film);
});

test('a clip without sound can be paused and resumed', async () => {
  const { screen, video } = await show({ gif: true });
  const clip = await video();
  await vi.waitFor(() => expect(clip.paused).toBe(false));
  await screen.getByRole('button', { name: 'Pause' }).click();
  expect(clip.paused).toBe(true);
  await screen.getByRole('button', { name: 'Play' }).click();
  await vi.waitFor(() => expect(clip.paused).toBe(false));
});

test('a long press on a clip opens the message menu, and the clip keeps playing', async () => {
  const openSheet = vi.fn<() => void>();
  const { container } = await render(
    <AppProvider storageKey="clip-test">
      <ChatImageMenuContext value={{ isTouch: true, openSheet, stage: () => {} }}>
        <VideoPlayer gif src={FILM} />
      </ChatImageMenuContext>
    </AppProvider>,
  );
  await vi.waitFor(() => expect(container.querySelector('video')?.paused).toBe(false));
  const touch = (type: string) =>
    container
      .querySelector('video')
      ?.dispatchEvent(
        new PointerEvent(type, { bubbles: true, cancelable: true, detail: 1, pointerId: 7, pointerType: 'touch' }),
      );
  touch('pointerdown');
  await vi.waitFor(() => expect(openSheet).toHaveBeenCalledOnce());
  touch('pointerup');
  touch('click');
  expect(container.querySelector('video')?.paused).toBe(false);
});

test('the page layout doesn’t shift once the video size is known or the video is unavailable', async () => {
  const { screen, video } = await show({ src: UNKNOWN_FILM });
  const placeBelow = () => screen.getByText('below').element().getBoundingClientRect().top;
  const before = placeBelow();
  await video();
  await expect.element(screen.getByRole('button', { name: 'Play' })).toBeVisible();
  expect(placeBelow()).toBe(before);

  const missing = await show({ src: 'data:video/mp4,x' });
  await expect.element(missing.screen.getByText('Video unavailable')).toBeVisible();
  const { top } = missing.screen.getByText('below').last().element().getBoundingClientRect();
  expect(top - missing.screen.container.getBoundingClientRect().top).toBe(
    before - screen.container.getBoundingClientRect().top,
  );
});

test('a video behind a spoiler plays only after it was revealed and started', async () => {
  const { screen, video } = await show({ spoiler: true, dim: '640x360' });
  const film = await video();
  await screen.getByRole('button', { name: 'Reveal spoiler' }).click();
  expect(film.paused).toBe(true);
  await screen.getByRole('button', { name: 'Play' }).click();
  await vi.waitFor(() => expect(film.paused).toBe(false));
});

test('in the lightbox, arrow keys control the focused video, and moving to the next item pauses it', async () => {
  const media = [
    { url: FILM, mime: 'video/mp4' },
    { url: 'https://pictures.example/dot.png', alt: 'dot' },
  ];
  const onNext = vi.fn<() => void>();
  const viewer = (index: number) => (
    <AppProvider storageKey="video-test">
      <Lightbox media={media} currentIndex={index} onClose={() => {}} onNext={onNext} onPrev={() => {}} />
    </AppProvider>
  );
  const screen = await render(viewer(0));
  await screen.getByRole('button', { name: 'Play' }).click();
  const film = document.querySelector('video')!;
  await vi.waitFor(() => expect(film.paused).toBe(false));
  (screen.getByRole('slider', { name: 'Seek' }).element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowRight}');
  expect(onNext).not.toHaveBeenCalled();
  await screen.rerender(viewer(1));
  await vi.waitFor(() => expect(film.paused).toBe(true));
});
