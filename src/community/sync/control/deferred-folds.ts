// Values that take long to compute from what the store holds, such as a community's state. The last one is shown while
// the next is computed in a quiet moment, and it is kept for the next start of the program.
import { whenIdle } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readFoldedCached, writeFolded } from '#src/core/store/fold-cache.ts';
import { Listeners } from '#src/core/listeners.ts';

const MAX_DELAY_MS = 250;
const SAVE_DELAY_MS = 2_000;

interface DeferredFold {
  value?: unknown;
  /** Set while a computation waits for its moment; the latest one counts. */
  compute?: () => Promise<unknown>;
  cancel?: Release;
  isRunning?: boolean;
  saveTimer?: ReturnType<typeof setTimeout>;
  saved?: unknown;
}

/** By the name under which the value is kept. */
const folds = new Map<string, DeferredFold>();
const changes = new Listeners();

export const subscribeDeferredFolds = (listener: () => void): Release => changes.subscribe(listener);

export const deferredFoldOf = (key: string): unknown => folds.get(key)?.value;

/** Shows what the device has kept, unless something newer is there first. */
export async function loadDeferredFold(key: string, isValid: (value: unknown) => boolean): Promise<void> {
  const fold = foldOf(key);
  if (fold.value !== undefined) return;
  const stored = await readFoldedCached<unknown>(key);
  if (folds.get(key) !== fold || fold.value !== undefined || !isValid(stored)) return;
  fold.saved = stored;
  show(fold, stored);
}

/** At once when there is nothing to show, else when the page is idle, but soon. A result of undefined changes nothing. */
export function computeDeferredFold(key: string, compute: () => Promise<unknown>): void {
  const fold = foldOf(key);
  const isWaiting = fold.compute !== undefined;
  fold.compute = compute;
  if (isWaiting || fold.isRunning) return;
  if (fold.value === undefined) void run(key, fold);
  else fold.cancel = whenIdle(() => void run(key, fold), MAX_DELAY_MS);
}

/** Keeps the value now; the screen that showed it is going away. */
export function saveDeferredFold(key: string): void {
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
  if (!fold) folds.set(key, (fold = {}));
  return fold;
}

async function run(key: string, fold: DeferredFold): Promise<void> {
  fold.isRunning = true;
  while (fold.compute) {
    const { compute } = fold;
    fold.compute = undefined;
    const value = await compute().catch((error: unknown) => console.error('Failed to fold:', error));
    // The account has been left meanwhile.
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
