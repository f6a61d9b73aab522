import { useEffect, useSyncExternalStore } from 'react';
import {
  computeDeferredFold,
  deferredFoldOf,
  loadDeferredFold,
  subscribeDeferredFolds,
  viewDeferredFold,
} from './deferred-folds.ts';

/**
 * The result of `fold` for the source. Starts with the value stored under the key, and computes a new one whenever the
 * source changes. Shared by all components.
 */
export function useDeferredFoldedValue<Source, Value>(
  key: string | undefined,
  source: Source | undefined,
  fold: (source: Source) => Promise<Value | undefined>,
  isValid: (value: unknown) => value is Value,
): Value | undefined {
  useEffect(() => {
    if (key === undefined) return undefined;
    void loadDeferredFold(key, isValid);
    return viewDeferredFold(key);
  }, [key, isValid]);
  useEffect(() => {
    if (key !== undefined && source !== undefined) computeDeferredFold(key, () => fold(source));
  }, [key, source, fold]);
  return useSyncExternalStore(subscribeDeferredFolds, () =>
    key === undefined ? undefined : (deferredFoldOf(key) as Value | undefined),
  );
}
