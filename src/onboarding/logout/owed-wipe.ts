// A logout can be interrupted: the tab is closed, a database hangs, or the phone is slow. The user expects the device
// to be clean. So the flag of a started wipe stays until a new page has repeated the wipe before running anything else.
import { SIGNED_OUT, loginStorage } from '#src/accounts/login/login-storage.ts';
import { sleep } from '#src/core/clock.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { WIPE_LOCK } from '#src/core/names/locks.ts';
import { OWED_APP_ORIGINS_KEY, OWED_WIPE_KEY } from '#src/core/names/storage-keys.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { cleanTab } from './clean-tab.ts';

/** The user must be able to continue even if the browser's storage hangs. */
const FINISH_TIMEOUT_MS = 10_000;
/** Changes of local storage reach other tabs a few milliseconds later. */
const STORAGE_DELAY_MS = 100;

const isWipeOwed = (): boolean => readLocal(OWED_WIPE_KEY) !== null;

/** Holds the lock until this page is closed, so that other tabs wait for that before they start again. */
export function beginWipe(): void {
  writeLocal(OWED_WIPE_KEY, '1');
  void withTabLock(WIPE_LOCK, () => new Promise(() => {}));
}

/** Runs before any other code reads or writes data on the device. */
export async function finishOwedWipe(): Promise<void> {
  if (isWipeOwed()) await finishWipe();
  cleanTab();
  // Mini-apps store data under other origins, which may be unreachable for days. Nothing waits for them.
  if (readLocal(OWED_APP_ORIGINS_KEY) !== null) emptyMiniApps().catch(() => {}); // The next start tries again.
}

const emptyMiniApps = async () => (await import('#src/apps/frame/app-origins.ts')).emptyOwedOrigins();

async function finishWipe(): Promise<void> {
  // If the import fails, the app doesn't start and the flag stays.
  const { eraseDevice } = await import('./erase-device.ts');
  const finishing = withTabLock(WIPE_LOCK, async () => {
    // Another tab may have finished it meanwhile.
    if (!isWipeOwed()) return;
    await forgetLogins();
    await eraseDevice();
    // Tabs that still see the flag would wipe again, and delete what this one stores next.
    writeLocal(OWED_WIPE_KEY, null);
    await sleep(STORAGE_DELAY_MS);
  });
  await Promise.race([finishing.catch(() => {}), sleep(FINISH_TIMEOUT_MS)]);
  // In any case: a remaining flag would delete the next account's data.
  writeLocal(OWED_WIPE_KEY, null);
}

export async function forgetLogins(): Promise<void> {
  try {
    await loginStorage.setItem(SIGNED_OUT);
  } catch (error) {
    console.warn('The logins could not be removed:', error);
  }
}
