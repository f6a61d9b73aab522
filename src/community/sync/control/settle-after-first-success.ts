import { sleep } from '#src/core/clock.ts';

/**
 * Waits until all promises have settled, or until `graceMs` after the first success. Resolves to those that have
 * settled.
 */
export async function settleAfterFirstSuccess<Value>(
  promises: readonly Promise<Value>[],
  graceMs = 1_000,
): Promise<PromiseSettledResult<Value>[]> {
  const results: PromiseSettledResult<Value>[] = [];
  const settling = promises.map((promise) =>
    promise.then(
      (value) => void results.push({ status: 'fulfilled', value }),
      (reason: unknown) => void results.push({ status: 'rejected', reason }),
    ),
  );
  const controller = new AbortController();
  const all = Promise.all(settling);
  const grace = Promise.any(promises).then(
    () => sleep(graceMs, controller.signal),
    () => all,
  );
  await Promise.race([all, grace]);
  controller.abort();
  return [...results];
}
