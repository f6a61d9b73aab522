import { expect, onTestFinished, test, vi } from 'vitest';
import { APP_VERSION_KEY } from '#src/core/names/storage-keys.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import '#src/shell/updates/version-check.tsx'; // loaded before anybody waits for it
import { UpdateNotices } from './update-notices.tsx';

test('a signed-out user is notified of a new version too', async () => {
  const toasts: Toast[] = [];
  onTestFinished(presentToasts({ show: (toast) => toasts.push(toast), dismiss: () => {} }));
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('offline')));
  onTestFinished(() => void vi.unstubAllGlobals());
  localStorage.setItem(APP_VERSION_KEY, '0.0.1');
  onTestFinished(
    showScreen(
      <MemoryRouter>
        <UpdateNotices />
      </MemoryRouter>,
    ),
  );
  await vi.waitFor(() => expect(toasts[0]?.title).toContain("What's new"), 5_000);
});
