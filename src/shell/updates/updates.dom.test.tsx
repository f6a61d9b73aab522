import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import { RELEASE_APP_ID, RELEASE_AUTHORS } from '#src/core/config/build-config.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { APP_VERSION_KEY } from '#src/core/names/storage-keys.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { NostrContext } from '#src/core/relay/nostr-provider.tsx';
import { MemoryRouter } from '../routes/memory-router.fixture.tsx';
import { presentToasts, type Toast } from '../ui/toasts/toast.ts';
import { AndroidUpdateGate } from './android-update-gate.tsx';
import type { AppRelease, ReleaseAsset } from './app-releases.ts';
import { DesktopUpdateToast } from './desktop-update-toast.tsx';
import { VersionCheck } from './version-check.tsx';

let toasts: Toast[];
const roots: Root[] = [];

function render(children: ReactNode): void {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  roots.push(root);
  root.render(children);
}
const cleanup = () => roots.splice(0).forEach((root) => root.unmount());

const find = (selector: string, text = '') =>
  vi.waitFor(() => {
    const found = [...document.querySelectorAll<HTMLElement>(selector)].find(({ textContent }) =>
      textContent?.includes(text),
    );
    if (!found) throw new Error(`There is no ${selector} ${text}`);
    return found;
  });
const press = async (label: string) => {
  (await find('button', label)).click();
};

beforeEach(() => {
  // The tests poll for visible results, so updates must not depend on `act`.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  toasts = [];
  onTestFinished(presentToasts({ show: (toast) => toasts.push(toast), dismiss: () => {} }));
  localStorage.clear();
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test('after an update, the changes are shown once', async () => {
  vi.stubGlobal('fetch', async () => new Response(`## [${__VERSION__}] - 2026-12-25\nSleep better.`));
  const start = async () => {
    render(
      <MemoryRouter>
        <VersionCheck />
      </MemoryRouter>,
    );
    await vi.waitFor(() => expect(localStorage.getItem(APP_VERSION_KEY)).toBe(__VERSION__));
    await sleep(20);
    cleanup();
    return toasts.splice(0).map(({ description, title }) => [title, description]);
  };
  expect(await start()).toEqual([]);
  localStorage.setItem(APP_VERSION_KEY, '0.0.1');
  const title = `What's new in v${__VERSION__}`;
  expect(await start()).toEqual([
    [title, undefined],
    [title, 'Sleep better.'],
  ]);
  expect(await start()).toEqual([]);
});

test('the desktop app offers a new version once, also after logging in has rendered the notices anew', async () => {
  const open = new Map<string, unknown>();
  onTestFinished(presentToasts({ show: ({ id, title }) => open.set(id, title), dismiss: (id) => open.delete(id) }));
  vi.stubGlobal('sarvikDesktop', { isWebUpdatePending: async () => true, onWebUpdateReady: () => () => {} });
  for (const _ of ['signed out', 'signed in']) {
    cleanup();
    render(<DesktopUpdateToast />);
    await vi.waitFor(() => expect([...open.values()]).toContain('Update available'));
  }
  expect([...open.values()].filter((title) => title === 'Update available')).toHaveLength(1);
});

test('the Android update is installed with its announced hash, and resumes after permission was granted', async () => {
  const [id, hash] = ['f'.repeat(64), 'ab'.repeat(32)];
  const release: AppRelease = {
    id: 'release',
    pubkey: RELEASE_AUTHORS[0]!,
    createdAt: 1,
    appId: RELEASE_APP_ID,
    version: '9.0.0',
    channel: 'main',
    notes: '## Night\n- **Sleep**',
    assetIds: [id],
  };
  const url = 'https://files.example/ostrel.apk';
  const asset: ReleaseAsset = {
    id,
    url,
    filename: 'ostrel.apk',
    hash,
    mime: '',
    size: 5,
    platforms: [],
    label: '',
    os: 'android',
  };
  const asked: unknown[] = [];
  let answer = (_status: string) => {};
  const shell = installPhoneShell('android', {
    App: { getInfo: () => ({ version: '8.9' }) },
    OstrelUpdate: {
      downloadAndInstall(file) {
        asked.push(file);
        return new Promise((resolve) => (answer = (status) => resolve({ status })));
      },
      installCached(file) {
        asked.push(file);
        throw new Error('The file is gone');
      },
    },
  });
  onTestFinished(shell.remove);
  const queryClient = new QueryClient({ defaultOptions: { queries: { staleTime: Infinity } } });
  const nostr = {} as RelayPool;
  queryClient.setQueryDefaults(['releases'], { initialData: [release], staleTime: Infinity });
  queryClient.setQueryDefaults(['release-artifacts', release.id], { initialData: [asset], staleTime: Infinity });
  render(
    <QueryClientProvider client={queryClient}>
      <NostrContext value={{ nostr }}>
        <AndroidUpdateGate />
      </NostrContext>
    </QueryClientProvider>,
  );
  await vi.waitFor(() => expect(toasts.at(-1)?.title).toBe('OSTREL update available'));
  render(toasts.at(-1)?.action);
  await press('Update');
  await find('[role=dialog]', 'Night\n• Sleep');

  await press('Install');
  await find('[role=progressbar]');
  shell.emit('OstrelUpdate', 'downloadProgress', { receivedBytes: 2, totalBytes: 5 });
  await find('[aria-valuenow="40"]');
  answer('permissionRequired');
  await press('Continue');
  await find('[role=alert]', 'Update failed: The file is gone');
  expect(asked).toEqual([{ url, sha256: hash, filename: 'ostrel.apk', sizeBytes: 5 }, { sha256: hash }]);
});
