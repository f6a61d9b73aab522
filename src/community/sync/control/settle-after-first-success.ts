import { sleep } from '#src/core/clock.ts';

/** What has settled when all have, or a moment after the first one has succeeded. */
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
  const isOver = new AbortController();
  const all = Promise.all(settling);
  const grace = Promise.any(promises).then(
    () => sleep(graceMs, isOver.signal),
    () => all,
  );
  await Promise.race([all, grace]);
  isOver.abort();
  return [...results];
}
