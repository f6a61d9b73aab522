import { sleep } from '../clock.ts';

export type GraceResult<Value> =
  | { readonly status: 'fulfilled'; readonly value: Value }
  | { readonly status: 'rejected' }
  | { readonly status: 'pending' };

/** Waits for all promises, but with a grace period only for that long after the first one has settled. */
export async function settleWithGrace<Value>(
  promises: readonly Promise<Value>[],
  graceMs = 0,
): Promise<GraceResult<Value>[]> {
  const results: GraceResult<Value>[] = promises.map(() => ({ status: 'pending' }));
  const settling = promises.map((promise, index) =>
    promise.then(
      (value) => {
        results[index] = { status: 'fulfilled', value };
      },
      () => {
        results[index] = { status: 'rejected' };
      },
    ),
  );
  const all = Promise.all(settling);
  if (!graceMs || promises.length === 0) {
    await all;
  } else {
    await Promise.race(settling);
    const done = new AbortController();
    await Promise.race([all, sleep(graceMs, done.signal)]);
    done.abort();
  }
  return [...results];
}
