// Whoever catches up after a while has thousands of wraps to open. That is done beside the page, and the workers end when
// nothing has come for a while.
import { type CryptoWorkerPool, PassingWorkers } from '#src/core/relay/crypto-workers.ts';
import type { StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { Verdict } from './opened-wraps.ts';
import { type ReadableChannel, readWrap } from './read-wrap.ts';

/** Fewer are opened sooner than a worker has started. */
export const MIN_FOR_WORKERS = 100;
/** A slow phone needs some milliseconds for one. */
const DEADLINE_MS = 50;

const openers = new PassingWorkers(
  () => new Worker(new URL('./opening.worker.ts', import.meta.url), { type: 'module', name: 'opening' }),
);

/** One verdict for each wrap, in their order. */
export async function openInWorkers(
  wraps: readonly StreamWrap[],
  { idHex, streams }: ReadableChannel,
  signal?: AbortSignal,
  workers: Pick<CryptoWorkerPool, 'run'> = openers,
): Promise<(Verdict | undefined)[]> {
  // Nobody signs there.
  const readable = streams.map((stream) => ({ ...stream, group: { ...stream.group, sk: undefined } }));
  const channel = { idHex, streams: readable } as ReadableChannel;
  return workers.run(wraps, {
    threshold: MIN_FOR_WORKERS,
    deadlineMs: DEADLINE_MS,
    jobOf: (part) => ({ channel, wraps: part }),
    runHere: (wrap) => (signal?.aborted ? undefined : readWrap(wrap, channel)),
    normalize: (result) => result as Verdict | undefined,
    signal,
  });
}
