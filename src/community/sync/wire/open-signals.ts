// Opens signals. Anybody with a stream's key can send any number of them, so they are opened in batches: the page can
// render in between, and workers open the large ones.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import type { OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';
import { openAll } from '../control/planes/open-wraps.ts';
import { isRefusal, type Verdict } from '../opening/opened-wraps.ts';

const MAX_BATCH = 256;
/** While signals keep coming, they are gathered for this long, so that there are enough for the workers. */
const GATHER_MS = 200;
/** Each relay delivers its own copy of a signal, usually within a second. */
const MAX_REMEMBERED = 2_048;
/** Real signals are much shorter. */
const MAX_CONTENT = 16_384;
const LATE_MS = 2_000;
/** By then, members have sent their signals again. */
const REPEATED_MS = 30_000;
/** Moderators send an order only once, so even old signals are opened. By then, orders no longer apply. */
const LONGEST_WAIT_MS = 300_000;
const MAX_WAITING = 32_768;

/** `isEarly`: older signals haven't been opened yet, and not all of them have been repeated. */
type Deliver = (signal: OpenedRumorRow, isEarly: boolean) => void;

interface Arrival {
  readonly wrap: NostrEvent;
  readonly stream: StreamKey;
  readonly arrivedMs: number;
  /** One for each relay that has sent the signal. */
  readonly deliver: Deliver[];
}

const opened = new BoundedMap<string, Verdict>(MAX_REMEMBERED);
/** By event id, oldest first. */
const waiting = new BoundedMap<string, Arrival>(MAX_WAITING);
let isOpening = false;

/** Calls `deliver` once the wrap is opened, if it contains a valid signal. */
export function openSignal(wrap: NostrEvent, stream: StreamKey, deliver: Deliver): void {
  if (wrap.content.length > MAX_CONTENT) return;
  registerExitReset('signals', forgetSignals);
  const known = waiting.get(wrap.id);
  if (known) known.deliver.push(deliver);
  else waiting.set(wrap.id, { wrap, stream, arrivedMs: steadyMs(), deliver: [deliver] });
  if (!isOpening) void openWaiting();
}

function forgetSignals(): void {
  opened.clear();
  waiting.clear();
}

async function openWaiting(): Promise<void> {
  isOpening = true;
  try {
    while (waiting.size > 0) {
      const { batch, isEarly } = takeBatch();
      const verdicts = await openBatch(batch);
      await mapInSlices(batch, ({ deliver }, at) => {
        const verdict = verdicts[at];
        if (verdict && !isRefusal(verdict)) for (const each of deliver) each(verdict, isEarly);
      });
      if (waiting.size < MAX_BATCH) await sleep(GATHER_MS);
    }
  } finally {
    isOpening = false;
  }
}

/**
 * Signals are opened in their order. A page that can't keep up with a flood opens the newest first, because it would
 * otherwise notice everybody later and later.
 */
function takeBatch() {
  for (const [id, { arrivedMs }] of waiting) {
    if (steadyMs() - arrivedMs < LONGEST_WAIT_MS) break;
    waiting.delete(id);
  }
  const arrivals = [...waiting.values()];
  const isLate = arrivals[0] !== undefined && steadyMs() - arrivals[0].arrivedMs > LATE_MS;
  const batch = isLate ? arrivals.slice(-MAX_BATCH) : arrivals.slice(0, MAX_BATCH);
  for (const { wrap } of batch) waiting.delete(wrap.id);
  const before = isLate ? arrivals.at(-MAX_BATCH - 1) : undefined;
  return { batch, isEarly: before !== undefined && steadyMs() - before.arrivedMs < REPEATED_MS };
}

async function openBatch(batch: readonly Arrival[]): Promise<(Verdict | undefined)[]> {
  const known = batch.map(({ wrap }) => opened.get(wrap.id));
  const arrivals = batch.filter((_, at) => !known[at]);
  const verdicts = await openAll(
    arrivals.map(({ wrap }) => wrap),
    arrivals.map(({ stream }) => stream),
  );
  for (const [at, { wrap }] of arrivals.entries()) if (verdicts[at]) opened.set(wrap.id, verdicts[at]);
  const news = verdicts.values();
  return known.map((verdict) => verdict ?? news.next().value);
}
