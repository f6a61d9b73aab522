// Leaving an account by logout or by switching. The tab that does it notifies the others through local storage, because
// none of them may continue to act for that account.
import type { Release } from '#src/core/contracts/release.ts';
import { deviceMs, sleep } from '#src/core/clock.ts';
import { writeLocal } from '#src/core/local-storage.ts';
import { ACCOUNT_EXIT_KEY } from '#src/core/names/storage-keys.ts';
import { once } from './once.ts';
import { type AccountExitEpoch, type AccountWatch, asEpoch, watchOtherTabs } from './watch-other-tabs.ts';

export type AccountExitReason = 'account-change' | 'final-logout';
type ExitHook = (reason: AccountExitReason) => void | Promise<void>;

const EXIT_EVENT = 'sarvik-account-exit';
const HOOKS_TIMEOUT_MS = 4_000;

const hooks = new Set<ExitHook>();

/** Notifies this tab and the others that an account is being left. */
export function announceAccountExit(fromPubkey: string | null, toPubkey: string | null): AccountExitEpoch | undefined {
  if (!fromPubkey || fromPubkey === toPubkey) return undefined;
  const id = `${deviceMs().toString(36)}-${Math.random().toString(36).slice(2)}`;
  const epoch: AccountExitEpoch = { id, fromPubkey, toPubkey };
  writeLocal(ACCOUNT_EXIT_KEY, JSON.stringify(epoch));
  window.dispatchEvent(new CustomEvent(EXIT_EVENT, { detail: epoch }));
  return epoch;
}

/** For work that must finish while the account can still sign, such as leaving a call. */
export function onBeforeAccountExit(hook: ExitHook): Release {
  hooks.add(hook);
  return () => void hooks.delete(hook);
}

/** Resolves when all hooks have settled, or after `timeoutMs`. */
export async function runAccountExitHooks(reason: AccountExitReason, timeoutMs = HOOKS_TIMEOUT_MS): Promise<void> {
  const settled = Promise.allSettled(Array.from(hooks, async (hook) => hook(reason)));
  if (timeoutMs > 0) await Promise.race([settled, sleep(timeoutMs)]);
}

/** Stops one service of an account when the account is left, in this tab or another. */
export function watchAccountExit(watch: AccountWatch): Release {
  const fence = once(watch.fence);
  const onExit = (event: Event) => {
    if (asEpoch((event as CustomEvent<unknown>).detail)?.fromPubkey === watch.pubkey) fence();
  };
  window.addEventListener(EXIT_EVENT, onExit);
  const release = watchOtherTabs({ ...watch, fence });
  return () => {
    window.removeEventListener(EXIT_EVENT, onExit);
    release();
  };
}
