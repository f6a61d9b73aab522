// Decrypts many wraps: in workers if this device has the account's key, otherwise by asking the signer for each one.
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { PassingWorkers } from '#src/core/relay/passing-workers.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import { doesSignerAnswer } from '#src/accounts/signers/does-signer-answer.ts';
import { openGiftWrap } from '../../protocol/open-gift-wrap.ts';
import { type OpenResult, REFUSED, type Wrap } from '../../protocol/read-message.ts';
import type { Dm17Context } from '../../types.ts';
import { type DmsJob, openDm } from './open-dm.ts';

interface OpenOptions {
  /** False for wraps that won't be opened again. */
  readonly cache?: boolean;
  readonly signal?: AbortSignal | undefined;
}

/** A worker is started for this many wraps. Each takes a few milliseconds, mostly for its conversation key. */
const WORTH_STARTING = 50;
/** For fewer wraps, the round trip to a worker costs more than it saves. */
const MIN_FOR_WORKERS = 4;
const DEADLINE_MS = 100;
/** The number of concurrent requests to the signer. */
const ASKED_AT_ONCE = 4;

const openers = new PassingWorkers(
  () => new Worker(new URL('./dms.worker.ts', import.meta.url), { type: 'module', name: 'dms' }),
  { starting: WORTH_STARTING, waiting: WORTH_STARTING },
);

/** One result per wrap, in the same order; undefined for those that weren't reached before an abort. */
export function openDms(
  context: Dm17Context,
  wraps: readonly Wrap[],
  options: OpenOptions = {},
  workers: Pick<PassingWorkers, 'run'> = openers,
): Promise<(OpenResult | undefined)[]> {
  const { openSecretKey, self } = context;
  return openSecretKey ? openWithKey(self, openSecretKey, wraps, options, workers) : askSigner(context, wraps, options);
}

async function openWithKey(
  self: Pubkey,
  openSecretKey: () => Promise<Uint8Array>,
  wraps: readonly Wrap[],
  { signal }: OpenOptions,
  workers: Pick<PassingWorkers, 'run'>,
): Promise<(OpenResult | undefined)[]> {
  let secretKey: Uint8Array;
  try {
    secretKey = await openSecretKey();
  } catch (error) {
    return wraps.map(() => ({ unavailable: error })); // The device may currently keep its keys locked.
  }
  const reader = { self, secretKey, nowSecs: nowSeconds() };
  const results = await workers.run(wraps, {
    threshold: MIN_FOR_WORKERS,
    deadlineMs: DEADLINE_MS,
    jobOf: (part) => ({ reader, wraps: part }) satisfies Omit<DmsJob, 'id'>,
    runHere: (part) => mapInSlices(part, (wrap) => (signal?.aborted ? undefined : openDm(wrap, reader))),
    normalize: (result) => result as OpenResult | undefined,
    signal,
  });
  return results.map((result) =>
    result && 'row' in result && isRemovedMessage(result.row.rumorId) ? REFUSED : result,
  );
}

async function askSigner(
  { self, signer }: Dm17Context,
  wraps: readonly Wrap[],
  { cache, signal }: OpenOptions,
): Promise<(OpenResult | undefined)[]> {
  const results: OpenResult[] = [];
  const open = (wrap: Wrap) => openGiftWrap(wrap, signer, self, { cache });
  while (results.length < wraps.length && !signal?.aborted) {
    const slice = wraps.slice(results.length, results.length + ASKED_AT_ONCE);
    let opened = await Promise.all(slice.map(open));
    // If a signer fails twice at the same wrap and is available each time, the wrap is invalid.
    for (const retry of [open, () => REFUSED]) {
      const failure = opened.find(isUnavailable);
      if (!failure) break;
      if (!(await doesSignerAnswer(signer, self))) {
        return [...results, ...opened, ...wraps.slice(results.length + slice.length).map(() => failure)];
      }
      const retried = opened.map(async (result, at) => (isUnavailable(result) ? retry(slice[at]!) : result));
      opened = await Promise.all(retried);
    }
    results.push(...opened);
  }
  return wraps.map((_, at) => results[at]);
}

const isUnavailable = (result: OpenResult): result is Extract<OpenResult, { unavailable: unknown }> =>
  'unavailable' in result;
