// Leaving an account by logout or by switching. The tab that does it notifies the others through local storage, because
// none of them may continue to act for that account.
import { isHex64 } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { deviceMs, sleep } from '#src/core/clock.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { ACCOUNT_EXIT_KEY, ACTIVE_PUBKEY_KEY } from '#src/core/names/storage-keys.ts';
import { once } from './once.ts';

export interface AccountExitEpoch {
  readonly id: string;
  readonly fromPubkey: string;
  /** Null after a logout. */
  readonly toPubkey: string | null;
}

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

interface AccountWatch {
  readonly pubkey: string;
  /** Stops everything that acts for the account. */
  readonly fence: () => void;
  /** Reloads the page. Default: at its start page. */
  readonly reload?: () => void;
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

/** Like `watchAccountExit`, but only for exits in other tabs. */
export function watchOtherTabs(watch: AccountWatch): Release {
  const { pubkey } = watch;
  const fence = once(watch.fence);
  const reload = once(watch.reload ?? (() => window.location.assign('/')));
  const leave = () => {
    fence();
    reload();
  };
  const onStorage = ({ key, newValue }: StorageEvent) => {
    if (key === ACCOUNT_EXIT_KEY && asEpoch(parseJsonObject(newValue ?? ''))?.fromPubkey === pubkey) fence();
    // A missing key means that the whole storage was cleared.
    if ((key === ACTIVE_PUBKEY_KEY || key === null) && newValue !== pubkey) leave();
  };
  // A page that the browser had frozen may have missed the event.
  const onReturn = () => {
    if (document.visibilityState === 'visible' && readLocal(ACTIVE_PUBKEY_KEY) !== pubkey) leave();
  };
  window.addEventListener('storage', onStorage);
  window.addEventListener('pageshow', onReturn);
  document.addEventListener('visibilitychange', onReturn);
  return () => {
    window.removeEventListener('storage', onStorage);
    window.removeEventListener('pageshow', onReturn);
    document.removeEventListener('visibilitychange', onReturn);
  };
}

function asEpoch(value: unknown): AccountExitEpoch | undefined {
  const { id, fromPubkey, toPubkey } = (value ?? {}) as Partial<Record<keyof AccountExitEpoch, unknown>>;
  if (typeof id !== 'string' || !isHex64(fromPubkey)) return undefined;
  return toPubkey === null || typeof toPubkey === 'string' ? { id, fromPubkey, toPubkey } : undefined;
}
