import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readLocal } from '#src/core/local-storage.ts';
import { LOCKED_LOGIN_KEY, LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { lazyModule } from '#src/core/waves.ts';
import { clearDecryptCacheMemory } from '../signers/decrypt-cache.ts';
import { refuseToActFor } from '../signers/left-accounts.ts';
import { watchOtherTabs } from './watch-other-tabs.ts';
import { hasKey, openLoginKey } from './login-record.ts';
import { getLogins, loadLogins, readStoredLogins, sealStoredLogins } from './logins.ts';
import { once } from './once.ts';

const loadRecovery = lazyModule('page', () => import('./recover-logins.ts'));

/** After another tab has announced an exit, this tab reloads after this time at the latest, even if the exit failed. */
const RELOAD_AFTER_FENCE_MS = 5_000;
const RESTORE_TIMEOUT_MS = 2_000;

/** Keeps this tab in sync with the stored logins and the other tabs. */
export function watchLogins(): Release {
  let stopGuarding = guardActiveAccount();
  const releases = [
    subscribeActivePubkey(() => {
      stopGuarding();
      stopGuarding = guardActiveAccount();
    }),
    followStoredLogins(),
    registerExitReset('signers', stopSigners),
  ];
  void tidyStoredLogins();
  return () => {
    stopGuarding();
    for (const release of releases) release();
  };
}

function guardActiveAccount(): Release {
  const pubkey = getActivePubkey();
  if (!pubkey) return () => {};
  const leave = once(() => window.location.assign('/'));
  const reload = once(() => {
    if (!readLocal(LOCKED_LOGIN_KEY)?.includes(pubkey)) return leave();
    // A new tab has signed out because the browser had deleted the key. This one may still have it.
    setTimeout(leave, RESTORE_TIMEOUT_MS);
    const restoring = loadRecovery.ahead().then(({ restoreLocalData }) => restoreLocalData());
    return void restoring.then(leave, leave);
  });
  const fence = () => {
    refuseToActFor(pubkey);
    setTimeout(reload, RELOAD_AFTER_FENCE_MS);
  };
  return watchOtherTabs({ pubkey, fence, reload });
}

/**
 * Handles accounts added or removed by another tab. Changes of the active account are handled by `guardActiveAccount`.
 */
function followStoredLogins(): Release {
  const onStorage = async ({ key }: StorageEvent) => {
    if (key !== LOGIN_KEY) return;
    const [first] = await readStoredLogins();
    const active = getActivePubkey();
    if (first && (active === null || first.pubkey === active)) await loadLogins();
  };
  const listener = (event: StorageEvent) => void onStorage(event);
  window.addEventListener('storage', listener);
  return () => window.removeEventListener('storage', listener);
}

function stopSigners(): void {
  for (const { pubkey } of getLogins()) refuseToActFor(pubkey);
  clearDecryptCacheMemory();
}

async function tidyStoredLogins(): Promise<void> {
  try {
    await sealStoredLogins();
    const [active] = getLogins();
    const isOpen = !active || !hasKey(active) || (await openLoginKey(active).catch(() => false));
    if (!isOpen || readLocal(LOCKED_LOGIN_KEY) !== null) await (await loadRecovery()).recoverLogins();
  } catch (error) {
    console.warn('The stored logins could not be tidied:', error);
  }
}
