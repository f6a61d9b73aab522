// Stores derived stream keys for the next visit, so that hundreds of them needn't be derived again.
import { steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { STREAM_KEYS_KEY } from '#src/core/names/kv-prefixes.ts';
import {
  clearStreamKeys,
  exportStreamKeys,
  restoreStreamKeys,
  setStreamKeyPersistHook,
} from '#src/community/protocol/keys/stream-key-memo.ts';

const SAVE_DELAY_MS = 3_000;
/** Writes all keys each time, and reading old messages constantly needs new ones. */
const SAVE_INTERVAL_MS = 30_000;
const KEPT_KEYS = 4_096;

type SecretStore = Pick<KvStore, 'get' | 'set'>;

let stopSaving: Release | undefined;

/**
 * Restores the keys of the last visit and saves new ones from now on. `store` must encrypt its values. `page` is the
 * target of the "pagehide" event.
 */
export async function restoreGroupKeyMemo(store: SecretStore, page: EventTarget): Promise<void> {
  stopSaving?.();
  const stop = saveOnChange(store, page);
  stopSaving = stop;
  registerExitReset('stream keys', stopGroupKeyMemo);
  const entries = await store.get(STREAM_KEYS_KEY).catch(() => undefined); // without them, keys are derived again
  if (Array.isArray(entries) && stopSaving === stop) restoreStreamKeys(entries);
}

/** Call this on logout. Stops saving, cancels pending writes, and clears all keys. */
export function stopGroupKeyMemo(): void {
  stopSaving?.();
  stopSaving = undefined;
  clearStreamKeys();
}

function saveOnChange(store: SecretStore, page: EventTarget): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let savedMs = -Infinity;
  const cancel = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const save = () => {
    if (timer === undefined) return;
    cancel();
    savedMs = steadyMs();
    store.set(STREAM_KEYS_KEY, exportStreamKeys(KEPT_KEYS)).catch(() => undefined); // the next change tries again
  };
  setStreamKeyPersistHook(() => {
    timer ??= setTimeout(save, Math.max(SAVE_DELAY_MS, savedMs + SAVE_INTERVAL_MS - steadyMs()));
  });
  page.addEventListener('pagehide', save);
  return () => {
    cancel();
    setStreamKeyPersistHook(() => undefined);
    page.removeEventListener('pagehide', save);
  };
}
