import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { LOCKED_LOGIN_KEY, LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { VaultError } from '#src/core/vault/vault-error.ts';
import { lazyModule } from '#src/core/waves.ts';
import { clearDecryptCacheMemory } from '../signers/decrypt-cache.ts';
import { refuseToActFor } from '../signers/left-accounts.ts';
import { watchOtherTabs } from './account-exit.ts';
import { hasKey, openLoginKey } from './login-record.ts';
import { getLogins, loadLogins, readStoredLogins, sealStoredLogins, storeLogins } from './logins.ts';
import { once } from './once.ts';

const loadSwitch = lazyModule('page', () => import('./switch-account.ts'));

/** A tab that was told of an exit starts again by then, also when the exit failed elsewhere. */
const RELOAD_AFTER_FENCE_MS = 5_000;

/** Keeps this tab in step with what is stored and with the other tabs. */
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

/** Another tab has added or removed accounts. When the active one is another, `guardActiveAccount` sees to it. */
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
 * Browsers can lose the key that seals secrets and keep the rest. An account whose own key is lost that way can do
 * nothing, so it must not look signed in.
 */
async function leaveUnreadableLogin(): Promise<void> {
  const [active] = getLogins();
  if (!active || !hasKey(active)) return;
  const isLost = await openLoginKey(active).then(
    () => false,
    // Any other failure of the vault can pass.
    (error: unknown) => !(error instanceof VaultError) || error.code === 'unreadable',
  );
  if (!isLost) return;
  if (readLocal(LOCKED_LOGIN_KEY) === null) writeLocal(LOCKED_LOGIN_KEY, JSON.stringify([active]));
  const others = (await readStoredLogins()).filter(({ id }) => id !== active.id);
  await storeLogins(others); // Fails when nothing can be stored: starting the page again would then change nothing.
  await (await loadSwitch()).switchAccount(others);
}
