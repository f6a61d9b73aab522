// Values that take long to compute from the store, such as a community's state. The previous value is shown until the
// next one has been computed while the page is idle. Values are stored for the next start.
import { whenIdle } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readFoldedCached, writeFolded } from '#src/core/store/fold-cache.ts';
import { Listeners } from '#src/core/listeners.ts';

const MAX_DELAY_MS = 250;
const SAVE_DELAY_MS = 2_000;

interface DeferredFold {
  value?: unknown;
  /** The number of components that show the value. */
  viewers: number;
  /** Set while a computation is waiting. Only the latest one runs. */
  compute?: () => Promise<unknown>;
  cancel?: Release;
  isRunning?: boolean;
  saveTimer?: ReturnType<typeof setTimeout>;
  saved?: unknown;
}

/** By the key under which the value is stored. */
const folds = new Map<string, DeferredFold>();
const changes = new Listeners();

export const subscribeDeferredFolds = (listener: () => void): Release => changes.subscribe(listener);

export const deferredFoldOf = (key: string): unknown => folds.get(key)?.value;

export const isFoldViewed = (key: string): boolean => (folds.get(key)?.viewers ?? 0) > 0;

/** Call it for each component that shows the value, which is stored when the component is removed. */
export function viewDeferredFold(key: string): Release {
  const fold = foldOf(key);
  fold.viewers++;
  return () => {
    fold.viewers--;
    saveDeferredFold(key);
  };
}

/** Shows the stored value, unless a newer one is already available. */
export async function loadDeferredFold(key: string, isValid: (value: unknown) => boolean): Promise<void> {
  const fold = foldOf(key);
  if (fold.value !== undefined) return;
  const stored = await readFoldedCached<unknown>(key);
  if (folds.get(key) !== fold || fold.value !== undefined || !isValid(stored)) return;
  fold.saved = stored;
  show(fold, stored);
}

/**
 * Computes the value immediately if there is none yet, otherwise when the page is idle, after a short delay at most. A
 * result of `undefined` keeps the current value.
 */
export function computeDeferredFold(key: string, compute: () => Promise<unknown>): void {
  const fold = foldOf(key);
  const isWaiting = fold.compute !== undefined;
  fold.compute = compute;
  if (isWaiting || fold.isRunning) return;
  if (fold.value === undefined) void run(key, fold);
  else fold.cancel = whenIdle(() => void run(key, fold), MAX_DELAY_MS);
}

function saveDeferredFold(key: string): void {
  const fold = folds.get(key);
  if (fold?.saveTimer === undefined) return;
  clearTimeout(fold.saveTimer);
  fold.saveTimer = undefined;
  if (fold.value === fold.saved) return;
  fold.saved = fold.value;
  void writeFolded(key, fold.value);
}

function resetFoldedValues(): void {
  for (const { cancel, saveTimer } of folds.values()) {
    cancel?.();
    clearTimeout(saveTimer);
  }
  folds.clear();
  changes.notify();
}

function foldOf(key: string): DeferredFold {
  registerExitReset('deferred folds', resetFoldedValues);
  let fold = folds.get(key);
  if (!fold) folds.set(key, (fold = { viewers: 0 }));
  return fold;
}

async function run(key: string, fold: DeferredFold): Promise<void> {
  fold.isRunning = true;
  while (fold.compute) {
    const { compute } = fold;
    fold.compute = undefined;
    const value = await compute().catch((error: unknown) => console.error('Failed to fold:', error));
    // The user has logged out in the meantime.
    if (folds.get(key) !== fold) return;
    if (value === undefined || value === fold.value) continue;
    fold.saveTimer ??= setTimeout(() => saveDeferredFold(key), SAVE_DELAY_MS);
    show(fold, value);
  }
  fold.isRunning = false;
}

function show(fold: DeferredFold, value: unknown): void {
  fold.value = value;
  changes.notify();
}
