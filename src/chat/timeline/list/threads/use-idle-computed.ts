import { useEffect, useEffectEvent, useRef, useState, type DependencyList } from 'react';
import { steadyMs, whenIdle } from '#src/core/clock.ts';

const IDLE_COMPUTE_MAX_DELAY_MS = 250;

/**
 * Computes a costly value while the page is idle, at the latest after `maxDelayMs`, even if changes keep coming.
 * Returns `undefined` until the first result, and again after the key has changed.
 */
export function useIdleComputed<Value>(
  key: string,
  compute: () => Value,
  dependencies: DependencyList,
  maxDelayMs = IDLE_COMPUTE_MAX_DELAY_MS,
): Value | undefined {
  const [result, setResult] = useState<{ readonly key: string; readonly value: Value }>();
  const due = useRef<{ readonly key: string; readonly atMs: number } | undefined>(undefined);
  const run = useEffectEvent(() => {
    due.current = undefined;
    setResult({ key, value: compute() });
  });
  useEffect(() => {
    if (due.current?.key !== key) due.current = { key, atMs: steadyMs() + maxDelayMs };
    const leftMs = due.current.atMs - steadyMs();
    if (leftMs > 0) return whenIdle(() => run(), leftMs);
    run();
    return undefined;
    // oxlint-disable-next-line react/exhaustive-deps -- the caller names what the value depends on
  }, [key, maxDelayMs, ...dependencies]);
  return result?.key === key ? result.value : undefined;
}
