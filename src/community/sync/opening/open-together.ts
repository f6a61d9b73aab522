// Catching up after an absence can require opening thousands of wraps. That happens in workers, which are terminated
// after a short idle time.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { cryptoWorkerCount, type CryptoWorkerPool } from '#src/core/relay/crypto-workers.ts';
import { PassingWorkers } from '#src/core/relay/passing-workers.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { verifyEvents } from '#src/core/relay/verify-events.ts';
import type { StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import type { Verdict } from './opened-wraps.ts';
import { isPending, REFUSED, takeInnerLayer, takeOuterLayer, type WrapSource } from './read-wrap.ts';

/** For fewer wraps, the transfer to a worker costs more than it saves. */
const MIN_FOR_WORKERS = 16;
/** Slow phones need several milliseconds per wrap. */
const DEADLINE_MS = 50;

/** With more, the page itself becomes slower. */
const MOST_WORKERS = 3;

const openers = new PassingWorkers(
  () => new Worker(new URL('./opening.worker.ts', import.meta.url), { type: 'module', name: 'opening' }),
  { starting: 100, waiting: 200, count: Math.min(MOST_WORKERS, cryptoWorkerCount()) },
);

/** Call it before requesting what may be thousands of wraps. */
export const prepareToOpen = (): void => openers.prepare();

/** Resolves to one verdict per wrap, in order; `undefined` for those not processed after an abort. */
export async function openTogether(
  wraps: readonly StreamWrap[],
  source: WrapSource,
  signal?: AbortSignal,
  workers: Pick<CryptoWorkerPool, 'run'> = openers,
): Promise<(Verdict | undefined)[]> {
  // Stream keys are derived on demand. Only those of the given wraps are derived here, because an old community has
  // many.
  const addresses = new Set(wraps.map(({ pubkey }) => pubkey));
  if (wraps.length >= MIN_FOR_WORKERS) await mapInSlices(keysOf(source, addresses), ({ convKey }) => convKey);
  let readable: WrapSource | undefined;
  return workers.run(wraps, {
    threshold: MIN_FOR_WORKERS,
    deadlineMs: DEADLINE_MS,
    jobOf: (part) => ({
      source: (readable ??= withoutSigningKeys(source, addresses)),
      wraps: JSON.stringify(part),
    }),
    runHere: (part) => openHere(part, source, signal),
    normalize: (result) => result as Verdict | undefined,
    signal,
  });
}

const keysOf = (source: WrapSource, addresses: ReadonlySet<string>): StreamKey[] =>
  ('planeKeys' in source ? [...source.planeKeys] : source.streams.map(({ group }) => group)).filter(({ pk }) =>
    addresses.has(pk),
  );

/** Workers don't sign. */
function withoutSigningKeys(source: WrapSource, addresses: ReadonlySet<string>): WrapSource {
  const readingKey = (key: StreamKey): StreamKey => ({ ...key, sk: undefined });
  if ('planeKeys' in source) {
    return { planeKeys: keysOf(source, addresses).map(readingKey) };
  }
  const { idHex, streams } = source;
  const needed = streams.filter(({ group }) => addresses.has(group.pk));
  return { idHex, streams: needed.map((stream) => ({ ...stream, group: readingKey(stream.group) })) };
}

/** Verifies all signatures in one batch, between decrypting the two layers. */
async function openHere(
  wraps: readonly StreamWrap[],
  source: WrapSource,
  signal?: AbortSignal,
): Promise<(Verdict | undefined)[]> {
  const unwrapped = await mapInSlices(wraps, (wrap) => (signal?.aborted ? undefined : takeOuterLayer(wrap, source)));
  const seals = signal?.aborted ? [] : unwrapped.filter(isPending).map(({ seal }) => seal);
  const areValid = await verifyEvents(seals);
  const isValid = new Map<NostrEvent, boolean | undefined>(seals.map((seal, at) => [seal, areValid[at]]));
  return mapInSlices(unwrapped, (result) => {
    if (!isPending(result)) return result;
    if (signal?.aborted) return undefined;
    return isValid.get(result.seal) ? takeInnerLayer(result) : REFUSED;
  });
}
