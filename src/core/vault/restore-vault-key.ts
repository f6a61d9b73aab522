import { sleep } from '../clock.ts';
import { readLocal } from '../local-storage.ts';
import { OWED_WIPE_KEY } from '../names/storage-keys.ts';
import { hasSecureStorage } from '../native/secure-storage.ts';
import { addKey, loadedVaultKey } from './vault-key.ts';

const RETRY_MS = 100;
const LONGEST_RETRY_MS = 2_000;

let restoring: Promise<void> | undefined;

/**
 * Browsers delete databases when the disk is full, but keep local storage with the sealed login. An open page still has
 * the key, so it stores it again. Resolves when that has succeeded, or when a logout has made the key obsolete.
 */
export const restoreVaultKey = (): Promise<void> => (restoring ??= restore().finally(() => (restoring = undefined)));

async function restore(): Promise<void> {
  // Fails while the browser is still deleting the database, and as long as the disk is full.
  for (let waitMs = RETRY_MS; ; waitMs = Math.min(2 * waitMs, LONGEST_RETRY_MS)) {
    const key = await loadedVaultKey();
    if (!key || hasSecureStorage() || readLocal(OWED_WIPE_KEY) !== null) return;
    const isStored = await addKey(key).then(
      () => true,
      () => false,
    );
    if (isStored) return;
    await sleep(waitMs);
  }
}
