import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { LOCKED_LOGIN_KEY, LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { VaultError } from '#src/core/vault/vault-error.ts';
import { lazyModule } from '#src/core/waves.ts';
import { clearDecryptCacheMemory } from '../signers/decrypt-cache.ts';
import { refuseToActFor } from '../signers/left-accounts.ts';
import { watchOtherTabs } from './watch-other-tabs.ts';
import { hasKey, openLoginKey } from './login-record.ts';
import { getLogins, loadLogins, readStoredLogins, sealStoredLogins, storeLogins } from './logins.ts';
import { once } from './once.ts';

const loadSwitch = lazyModule('page', () => import('./switch-account.ts'));

/** After another tab has announced an exit, this tab reloads after this time at the latest, even if the exit failed. */
const RELOAD_AFTER_FENCE_MS = 5_000;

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
  const reload = once(() => window.location.assign('/'));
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
    await leaveUnreadableLogin();
  } catch (error) {
    console.warn('The stored logins could not be tidied:', error);
  }
}

/**
 * Browsers can lose the key that seals secrets but keep the rest. An account whose secret key is lost that way can't do
 * anything, so it must not appear signed in.
 */
async function leaveUnreadableLogin(): Promise<void> {
  const [active] = getLogins();
  if (!active || !hasKey(active)) return;
  const isLost = await openLoginKey(active).then(
    () => false,
    // Any other vault error can be temporary.
    (error: unknown) => !(error instanceof VaultError) || error.code === 'unreadable',
  );
  if (!isLost) return;
  if (readLocal(LOCKED_LOGIN_KEY) === null) writeLocal(LOCKED_LOGIN_KEY, JSON.stringify([active]));
  const others = (await readStoredLogins()).filter(({ id }) => id !== active.id);
  await storeLogins(others); // Rejects when nothing can be stored: then reloading wouldn't change anything.
  await (await loadSwitch()).switchAccount(others);
}
