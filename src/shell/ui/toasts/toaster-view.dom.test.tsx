import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { toast } from './toast.ts';
import ToasterView from './toaster-view.tsx';

const fillScreen = (fullscreenElement: HTMLElement | null) =>
  act(async () => {
    Object.assign(document, { fullscreenElement });
    document.dispatchEvent(new Event('fullscreenchange'));
  });

test('toasts are shown above a fullscreen element, also those that were visible before', async () => {
  const [page, picture] = [document.createElement('div'), document.createElement('div')];
  document.body.append(page, picture);
  const root = createRoot(page);
  await act(async () => root.render(<ToasterView />));
  await act(async () => void toast({ title: 'Couldn’t unmute' }));
  await vi.waitFor(() => expect(document.body.textContent).toContain('Couldn’t unmute'));
  await fillScreen(picture);
  expect(picture.textContent).toContain('Couldn’t unmute');
  await fillScreen(null);
  expect(picture.textContent).toBe('');
  expect(document.body.textContent).toContain('Couldn’t unmute');
  await act(async () => root.unmount());
});
