import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { lazyModule, type LoadPart } from '#src/core/waves.ts';
import { LaterPart } from './later-part.tsx';
import { loadPageWave } from './page-wave.ts';

afterEach(() => void vi.unstubAllGlobals());

test('loadPageWave loads all parts of the page, failed ones once online, and then mounts later parts', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // no `act` environment: all updates happen by themselves
  const fetchPage = vi.fn<typeof fetch>().mockRejectedValue(new TypeError('Failed to fetch'));
  vi.stubGlobal('fetch', fetchPage);
  const declaredLate = vi.fn<LoadPart>(async () => {});
  const lost = vi.fn<LoadPart>(async () => {}).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const gone = vi.fn<LoadPart>().mockRejectedValue(new TypeError('Failed to fetch'));
  const elsewhere = vi.fn<LoadPart>();
  lazyModule('page', async () => void lazyModule('page', declaredLate));
  lazyModule('page', lost);
  lazyModule('elsewhere', elsewhere);

  const host = document.createElement('div');
  const root = createRoot(host);
  root.render(<LaterPart>upkeep</LaterPart>);
  const release = loadPageWave();
  await vi.waitFor(() => expect(fetchPage).toHaveBeenCalledOnce());
  expect(host.textContent).toBe('');

  lazyModule('page', gone);
  fetchPage.mockResolvedValue(new Response());
  window.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(host.textContent).toBe('upkeep'));
  expect([declaredLate, lost, gone, elsewhere].map(({ mock }) => mock.calls.length)).toEqual([1, 2, 1, 0]);
  release();
  root.unmount();
});
