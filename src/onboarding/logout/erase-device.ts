// Removes everything that the app has stored on this device, except a few interface settings. If one step fails, the
// others still run.
import { sleep } from '#src/core/clock.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import {
  KV_DATABASE,
  LEGACY_DATABASE_NAMES,
  PRIVATE_FOLDERS,
  PUSH_STATE_DATABASE,
  RETIRED_DATABASES,
  SHELL_CACHE_PREFIX,
  VAULT_DATABASE,
  WORKER_VAULT_DATABASE,
} from '#src/core/names/databases.ts';
import {
  FONT_SCALE_KEY,
  LOGIN_KEY,
  OWED_APP_ORIGINS_KEY,
  OWED_WIPE_KEY,
  REDUCE_EFFECT_PART_KEYS,
  REDUCE_EFFECTS_KEY,
  TERMS_ACCEPTED_KEY,
  WEB_PUSH_RETIREMENT_KEY,
} from '#src/core/names/storage-keys.ts';
import { clearIosPushConfig } from '#src/core/native/ios-push.ts';
import { clearLauncherShortcuts } from '#src/core/native/launcher-shortcuts.ts';
import { nativePlugin } from '#src/core/native/native-plugin.ts';
import { NOTIFICATION_PLUGIN } from '#src/core/native/notification-service.ts';
import { deleteDatabases } from '#src/core/store/delete-databases.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { pushStatePut } from '#src/core/store/push-state.ts';
import { forgetVaultKey } from '#src/core/vault/vault-key.ts';
import { silenceDevice } from '#src/notify/push/silence-device.ts';
import { oweAppOrigins } from '#src/apps/frame/app-origins.ts';
import { getEffectiveLocale, LOCALE_STORAGE_KEY } from '#src/i18n/locale-choice.ts';

/** Entries that belong to the device, not to an account. The list of logins is already empty at this point. */
const LOGOUT_KEEP_KEYS: ReadonlySet<string> = new Set([
  LOGIN_KEY,
  OWED_APP_ORIGINS_KEY,
  WEB_PUSH_RETIREMENT_KEY,
  FONT_SCALE_KEY,
  LOCALE_STORAGE_KEY,
  REDUCE_EFFECTS_KEY,
  ...Object.values(REDUCE_EFFECT_PART_KEYS),
  TERMS_ACCEPTED_KEY,
]);

const SILENCE_TIMEOUT_MS = 2_000;

const notificationService = nativePlugin<{
  configure(options: { enabled: boolean; locale: string }): Promise<void>;
}>(NOTIFICATION_PLUGIN);

export async function eraseDevice(): Promise<void> {
  await Promise.race([Promise.all([silencePhone(), silenceDevice()]), sleep(SILENCE_TIMEOUT_MS)]);
  oweAppOrigins();
  clearPageStorage();
  await attempt(forgetVaultKey);
  await attempt(wipeLocalDatabases);
  await Promise.all([
    attempt(deleteAllDatabases),
    attempt(clearCaches),
    attempt(removePrivateFolders),
    attempt(keepSignedOut),
  ]);
  // A push that is on its way may still start the service worker.
  await attempt(() => pushStatePut('disabled', true));
}

/** Otherwise the browser would immediately give the login screen a stored key. */
async function keepSignedOut(): Promise<void> {
  if ('credentials' in navigator) await navigator.credentials.preventSilentAccess();
}

async function silencePhone(): Promise<void> {
  await Promise.allSettled([
    clearIosPushConfig(),
    clearLauncherShortcuts(),
    isAndroid() && notificationService.configure({ enabled: false, locale: getEffectiveLocale() }),
  ]);
}

function clearPageStorage(): void {
  try {
    for (const key of Object.keys(localStorage)) {
      if (!LOGOUT_KEEP_KEYS.has(key) && key !== OWED_WIPE_KEY) localStorage.removeItem(key);
    }
    sessionStorage.clear();
  } catch {
    // If storage is blocked, nothing was stored.
  }
}

async function deleteAllDatabases(): Promise<void> {
  await deleteDatabases([
    ...(await listDatabases()),
    KV_DATABASE,
    PUSH_STATE_DATABASE,
    VAULT_DATABASE,
    WORKER_VAULT_DATABASE,
    ...RETIRED_DATABASES,
    ...LEGACY_DATABASE_NAMES,
  ]);
}

async function listDatabases(): Promise<string[]> {
  try {
    return (await indexedDB.databases()).flatMap(({ name }) => name ?? []);
  } catch {
    return []; // Some browsers can't list them.
  }
}

/** Keeps the app's own files: without its web server, nobody could log in again. */
async function clearCaches(): Promise<void> {
  const names = (await caches.keys()).filter((name) => !name.startsWith(SHELL_CACHE_PREFIX));
  await Promise.all(names.map((name) => caches.delete(name)));
}

async function removePrivateFolders(): Promise<void> {
  const root = await navigator.storage.getDirectory();
  await Promise.allSettled(PRIVATE_FOLDERS.map((name) => root.removeEntry(name, { recursive: true })));
}

/** Missing browser features throw, broken ones reject. Neither has left anything to remove. */
async function attempt(step: () => Promise<unknown>): Promise<void> {
  try {
    await step();
  } catch (error) {
    console.warn('A part of this device could not be wiped:', error);
  }
}
