import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { AskedPart } from './asked-part.tsx';
import { lazyPart } from './lazy-part.tsx';
import { toast } from '../toasts/toast.ts';

vi.mock(import('../toasts/toast.ts'), { spy: true });
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('a menu that fails to load shows a toast, and is loaded again at the next click', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.stubGlobal('fetch', async () => new Response());
  const load = vi
    .fn<() => Promise<() => string>>(async () => () => 'the menu')
    .mockRejectedValueOnce(new Error('gone'));
  const Menu = lazyPart('page', load);
  function Page() {
    const [isOpen, setOpen] = useState(false);
    return (
      <>
        <button type="button" onClick={() => setOpen(true)}>
          {isOpen ? 'open: ' : 'closed'}
        </button>
        {isOpen && <AskedPart onFailure={() => setOpen(false)}>{<Menu />}</AskedPart>}
      </>
    );
  }
  const host = document.body.appendChild(document.createElement('div'));
  const root = createRoot(host);
  act(() => root.render(<Page />));
  const button = host.querySelector('button');

  await act(async () => button?.click());
  await act(async () => vi.advanceTimersByTimeAsync(1_000));
  expect([host.textContent, load.mock.calls.length]).toEqual(['closed', 1]);
  expect(toast).toHaveBeenCalledOnce();

  await act(async () => button?.click());
  expect(host.textContent).toBe('open: the menu');
  act(() => root.unmount());
});

test('a preloaded menu fails silently, and shows a toast only once it is opened', async () => {
  vi.useFakeTimers();
  vi.mocked(toast).mockClear();
  vi.stubGlobal('fetch', async () => Promise.reject(new TypeError('Failed to fetch')));
  const Menu = lazyPart('page', async () => Promise.reject(new TypeError('Failed to fetch')));
  const onFailure = vi.fn<() => void>();
  const root = createRoot(document.createElement('div'));
  const draw = async (isAsked: boolean) => {
    await act(async () => root.render(<AskedPart {...{ isAsked, onFailure }}>{<Menu />}</AskedPart>));
    await act(async () => vi.advanceTimersByTimeAsync(1_000));
  };
  await draw(false);
  expect([toast, onFailure].map((heard) => vi.mocked(heard).mock.calls.length)).toEqual([0, 0]);
  await draw(true);
  expect([toast, onFailure].map((heard) => vi.mocked(heard).mock.calls.length)).toEqual([1, 1]);
  act(() => root.unmount());
});
