import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pauseAllMedia } from '#src/core/media/media-pause.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { NOTHING_WATCHED } from '../watch-state.ts';
import { WatchStage } from './watch-stage.tsx';

const VIDEO = 'dQw4w9WgXcQ';
const item = { id: 'a', videoId: VIDEO };
const state = { ...NOTHING_WATCHED, queue: [item], current: 0, time: 95.7 };
const onPlayback = vi.fn<() => void>();
const openWindow = vi.fn<(url: string) => null>(() => null);

let page: HTMLElement;
beforeEach(() => {
  // Not attached to the document, because that would load the frame.
  page = document.createElement('div');
  vi.stubGlobal('open', openWindow);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

const draw = () =>
  act(async () =>
    createRoot(page).render(<WatchStage item={item} state={state} onPlayback={onPlayback} onEnded={() => {}} />),
  );
const press = (name: string) =>
  act(async () => [...page.querySelectorAll('button')].find(({ textContent }) => textContent === name)!.click());

test('the iOS shell opens the video at the shared position, or the website does if that fails', async () => {
  const open = vi.fn<(request: object) => void>();
  let shell = installPhoneShell('ios', { SarvikYouTube: { open } });
  await draw();
  await press('Open player');
  expect(open).toHaveBeenCalledWith({ videoId: VIDEO, playlistId: undefined, startSeconds: 95.7, autoplay: false });
  expect(page.textContent).not.toContain('instead');

  open.mockImplementation(() => {
    throw new Error('no picture');
  });
  await press('Open player');
  await press('Open on YouTube instead');
  shell.remove();
  shell = installPhoneShell('ios', {});
  await press('Open player');
  shell.remove();
  const site = `https://www.youtube.com/watch?v=${VIDEO}`;
  expect(openWindow.mock.calls.map(([url]) => url)).toEqual([site, `${site}&t=95s`]);
});

test('pauseAllMedia closes the player on this device without pausing it for other users', async () => {
  await draw();
  expect(page.querySelector('iframe')?.src).toContain(VIDEO);
  await act(async () => pauseAllMedia());
  expect(page.querySelector('iframe')).toBeNull();
  await press('Join playback');
  expect(page.querySelector('iframe')).not.toBeNull();
  expect(onPlayback).not.toHaveBeenCalled();
});
