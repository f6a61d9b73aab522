import { act, Suspense } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { ErrorBoundary } from './error-boundary.tsx';
import { lazyPart } from './lazy-part.tsx';

const GONE = new TypeError('Failed to fetch dynamically imported module: https://a.example/assets/page-1.js');

let reload: ReturnType<typeof vi.spyOn>;
let host: HTMLElement;
let root: Root;

beforeEach(() => {
  sessionStorage.clear();
  reload = vi.spyOn(window.location, 'reload').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.stubGlobal('fetch', async () => new Response());
  vi.resetModules();
  host = document.createElement('div');
  root = createRoot(host);
});
afterEach(() => {
  act(() => root.unmount());
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** Imports the module as a freshly loaded page would. */
const freshPage = () => import('./stale-build.ts');

test.each<[string, unknown, boolean]>([
  ['a missing chunk', GONE, true],
  ['a missing chunk in Firefox', new TypeError('error loading dynamically imported module: x'), true],
  ['a missing chunk in Safari', new TypeError('Importing a module script failed.'), true],
  ['an HTML page instead of a script', new TypeError("'text/html' is not a valid JavaScript MIME type."), true],
  ['a missing style sheet', new Error('Unable to preload CSS for /assets/page.css'), true],
  ['two copies of React', new TypeError("Cannot read properties of null (reading 'useState')"), true],
  ['two copies of React in Safari', new TypeError("null is not an object (evaluating 'React.useContext')"), true],
  ['a string instead of an error', 'invalid HOOK call. Hooks can only be called inside …', true],
  ['an ordinary error', new TypeError("Cannot read properties of null (reading 'username')"), false],
  ['nothing', undefined, false],
])('isStaleChunkError: %s', async (_, error, stale) => {
  expect((await freshPage()).isStaleChunkError(error)).toBe(stale);
});

describe('a page whose build was replaced', () => {
  test('reloads once, but not again for the same build', async () => {
    expect((await freshPage()).reloadOnceForStaleChunk()).toBe(true);
    vi.resetModules();
    const next = await freshPage();
    expect(next.reloadOnceForStaleChunk()).toBe(false);
    next.clearChunkReloadFlag();
    expect(next.reloadOnceForStaleChunk()).toBe(false);
    sessionStorage.setItem('ostrel:chunk-reloaded-build', 'an older one');
    expect(next.reloadOnceForStaleChunk()).toBe(true);
    expect(reload).toHaveBeenCalledTimes(2);
  });

  test.each([
    ['without a network', () => vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)],
    [
      'if the storage does not keep the reload mark',
      () => vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {} }),
    ],
  ])('does not reload %s', async (_, arrange) => {
    arrange();
    expect((await freshPage()).reloadOnceForStaleChunk()).toBe(false);
    expect(reload).not.toHaveBeenCalled();
  });

  test('keeps missing parts pending during the reload, and passes on other parts and errors', async () => {
    const { withStaleChunkReload } = await freshPage();
    await expect(withStaleChunkReload(() => Promise.reject(new Error('other')))()).rejects.toThrow('other');
    const settled = vi.fn<() => void>();
    void withStaleChunkReload(() => Promise.reject(GONE))().then(settled, settled);
    await vi.waitFor(() => expect(reload).toHaveBeenCalled());
    expect(settled).not.toHaveBeenCalled();
    void withStaleChunkReload(async () => 'there')().then(settled);
    await vi.waitFor(() => expect(settled).toHaveBeenCalledWith('there'));
  });
});

test('a missing module reloads the page when it is needed, but not when it is preloaded', async () => {
  const { lazyModule, setNeededLoader } = await import('#src/core/waves.ts');
  const { withStaleChunkReload } = await freshPage();
  setNeededLoader((load) => withStaleChunkReload(load)());
  const module = lazyModule('elsewhere', () => Promise.reject(GONE));
  await expect(module.ahead()).rejects.toThrow(GONE);
  expect(reload).not.toHaveBeenCalled();
  void module();
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
});

function Broken(): never {
  throw new Error('the drawing failed');
}

test('ErrorBoundary shows the error message and a reload button', () => {
  act(() => root.render(<ErrorBoundary>{<Broken />}</ErrorBoundary>));
  expect(host.querySelector('[role="alert"]')?.textContent).toMatch(
    /Something went wrong.*Error: the drawing failed.*Reload/,
  );
});

test('lazyPart renders immediately if its code has loaded, and otherwise once it has', async () => {
  const load = vi.fn<() => Promise<() => string>>(async () => () => 'the page');
  const Page = lazyPart('page', load);
  const shown = <Suspense fallback="loading">{<Page />}</Suspense>;
  await act(async () => root.render(shown));
  expect(host.textContent).toBe('the page');

  const Next = lazyPart('page', load);
  await Next.whenLoaded();
  act(() => root.render(<Suspense fallback="loading">{<Next />}</Suspense>));
  expect(host.textContent).toBe('the page');
  expect(load).toHaveBeenCalledTimes(2);
});

test.each<[string, (address: string) => boolean]>([
  ['without a network', () => false],
  ['while the connection is being lost', (address) => address === '/'],
])('a part that fails to load %s is loaded once the device is online', async (_, isAnswered) => {
  vi.stubGlobal('fetch', async (address: string) => {
    if (!isAnswered(address)) throw new TypeError('Failed to fetch');
    return new Response();
  });
  const Page = lazyPart(
    'page',
    vi.fn<() => Promise<() => string>>(async () => () => 'the page').mockRejectedValueOnce(GONE),
  );
  await act(async () => root.render(<Suspense fallback="loading">{<Page />}</Suspense>));
  expect(host.textContent).toBe('loading');
  expect(reload).not.toHaveBeenCalled();
  await act(async () => window.dispatchEvent(new Event('online')));
  expect(host.textContent).toBe('the page');
});
