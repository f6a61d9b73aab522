import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { DesktopShellBridge } from '#src/core/desktop/types.ts';
import { ScreenSharePicker } from './screen-share-picker.tsx';

let ask: () => Promise<string | null>;
const started: unknown[] = [];
const ends: (() => void)[] = [];

function openPicker(shell: DesktopShellBridge): void {
  vi.stubGlobal('sarvikDesktop', {
    onPickScreenSource: (handler: typeof ask) => {
      ask = handler;
      return () => {};
    },
    ...shell,
  });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<ScreenSharePicker />));
  ends.push(() => act(() => root.unmount()));
}

afterEach(() => {
  for (const end of ends.splice(0)) end();
  vi.unstubAllGlobals();
  started.length = 0;
});

/** Resolves to the answer that the shell receives. */
async function request(): Promise<{ readonly answer: Promise<string | null> }> {
  let answer: Promise<string | null> | undefined;
  await act(async () => {
    answer = ask();
  });
  return { answer: answer! };
}

const button = (name: string) =>
  [...document.querySelectorAll('button')].find(
    (each) => (each.getAttribute('aria-label') ?? each.textContent) === name,
  );
const press = (name: string) => act(async () => button(name)?.click());

const SOURCES: DesktopShellBridge = {
  getScreenSources: async () => [
    { id: 'screen:1', name: 'Whole screen' },
    { id: 'window:2', name: 'Notes' },
  ],
};

test('the shell receives the selected window only after its audio has started', async () => {
  let isReady = false;
  openPicker({
    ...SOURCES,
    getLinuxShareAudioSources: async () => ({ supported: true, reason: null, sources: [] }),
    startLinuxShareAudio: async (selection) => started.push(selection) > 0 && isReady,
  });
  const { answer } = await request();
  await press('Notes');
  expect(document.querySelector('[role=alert]')?.textContent).toContain('Application audio could not be started');
  isReady = true;
  await press('Notes');
  expect(await answer).toBe('window:2');
  expect(started).toEqual([{ mode: 'system' }, { mode: 'system' }]);
  expect(button('Notes')).toBeUndefined();
});

test('a picker that is closed or replaced by another request shares nothing', async () => {
  openPicker(SOURCES);
  const replaced = await request();
  const closed = await request();
  expect(await replaced.answer).toBeNull();
  await press('Close');
  expect(await closed.answer).toBeNull();
});

test.each<[string, DesktopShellBridge, string]>([
  ['no screen or window', { getScreenSources: async () => [] }, 'No screens or windows are available'],
  [
    'a denied screen recording permission',
    { getInfo: async () => ({ platform: 'darwin' }), getScreenCaptureAccessStatus: async () => 'denied' },
    'needs Screen Recording permission',
  ],
  [
    'a shell that fails',
    { getScreenSources: () => Promise.reject(new Error('no')) },
    "couldn't open the system screen",
  ],
])('the picker shows an error for %s', async (_, shell, text) => {
  openPicker(shell);
  const { answer } = await request();
  expect(document.querySelector('[role=alert]')?.textContent).toContain(text);
  await press('Close');
  expect(await answer).toBeNull();
});
