// A logout can be cut off: the tab is closed, a database hangs, a phone is slow. The person believes the device clean,
// so the mark of a begun wipe stays until a fresh page, on which nothing else runs, has gone through it once more.
import { SIGNED_OUT, loginStorage } from '#src/accounts/login/login-storage.ts';
import { sleep } from '#src/core/clock.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { WIPE_LOCK } from '#src/core/names/locks.ts';
import { OWED_APP_ORIGINS_KEY, OWED_WIPE_KEY } from '#src/core/names/storage-keys.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';

/** A browser whose storage hangs must not keep the person out. */
const FINISH_TIMEOUT_MS = 10_000;
/** Other tabs read a few milliseconds longer what this one has changed in local storage. */
const STORAGE_DELAY_MS = 100;

const isWipeOwed = (): boolean => readLocal(OWED_WIPE_KEY) !== null;

/** Other tabs start again only when this one has left the page. */
export function beginWipe(): void {
  writeLocal(OWED_WIPE_KEY, '1');
  void withTabLock(WIPE_LOCK, () => new Promise(() => {}));
}

/** Runs before anything of the program reads or writes the device. */
export async function finishOwedWipe(): Promise<void> {
  if (isWipeOwed()) await finishWipe();
  // Mini-apps store under other origins, which can be out of reach for days. Nothing waits for them.
  if (readLocal(OWED_APP_ORIGINS_KEY) !== null) emptyMiniApps().catch(() => {}); // The next start tries again.
}

const emptyMiniApps = async () => (await import('#src/apps/frame/app-origins.ts')).emptyOwedOrigins();

async function finishWipe(): Promise<void> {
  // Without it the program does not start, and the mark stays.
  const { eraseDevice } = await import('./erase-device.ts');
  const finishing = withTabLock(WIPE_LOCK, async () => {
    // Another tab may have done it while this one waited.
    if (!isWipeOwed()) return;
    await forgetLogins();
    await eraseDevice();
    // With the mark still before them, they would wipe once more what this one is about to begin.
    writeLocal(OWED_WIPE_KEY, null);
    await sleep(STORAGE_DELAY_MS);
  });
  await Promise.race([finishing.catch(() => {}), sleep(FINISH_TIMEOUT_MS)]);
  // In any case: left behind, the mark would cost the next account its data.
  writeLocal(OWED_WIPE_KEY, null);
}

export async function forgetLogins(): Promise<void> {
  try {
    await loginStorage.setItem(SIGNED_OUT);
  } catch (error) {
    console.warn('The logins could not be removed:', error);
  }
}
