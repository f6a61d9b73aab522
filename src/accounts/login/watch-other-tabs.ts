import { isHex64 } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { readLocal } from '#src/core/local-storage.ts';
import { ACCOUNT_EXIT_KEY, ACTIVE_PUBKEY_KEY } from '#src/core/names/storage-keys.ts';
import { once } from './once.ts';

export interface AccountExitEpoch {
  readonly id: string;
  readonly fromPubkey: string;
  /** Null after a logout. */
  readonly toPubkey: string | null;
}

export interface AccountWatch {
  readonly pubkey: string;
  /** Stops everything that acts for the account. */
  readonly fence: () => void;
  /** Reloads the page. Default: at its start page. */
  readonly reload?: () => void;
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

export function asEpoch(value: unknown): AccountExitEpoch | undefined {
  const { id, fromPubkey, toPubkey } = (value ?? {}) as Partial<Record<keyof AccountExitEpoch, unknown>>;
  if (typeof id !== 'string' || !isHex64(fromPubkey)) return undefined;
  return toPubkey === null || typeof toPubkey === 'string' ? { id, fromPubkey, toPubkey } : undefined;
}
