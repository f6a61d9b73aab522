// Opens signals in the order in which they arrive. Anybody with a stream's key can send any number of them, so they are
// opened in batches: the page can render in between, and workers open the large ones.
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
/** By then, a signal no longer matters. */
const LONGEST_WAIT_MS = 300_000;

interface Arrival {
  readonly wrap: NostrEvent;
  readonly stream: StreamKey;
  readonly arrivedMs: number;
  readonly deliver: (signal: OpenedRumorRow) => void;
}

const opened = new BoundedMap<string, Verdict>(MAX_REMEMBERED);
let waiting: Arrival[] = [];
let isOpening = false;

/** Calls `deliver` once the wrap is opened, if it contains a valid signal. */
export function openSignal(wrap: NostrEvent, stream: StreamKey, deliver: Arrival['deliver']): void {
  if (wrap.content.length > MAX_CONTENT) return;
  registerExitReset('signals', forgetSignals);
  waiting.push({ wrap, stream, arrivedMs: steadyMs(), deliver });
  if (!isOpening) void openWaiting();
}

function forgetSignals(): void {
  opened.clear();
  waiting = [];
}

async function openWaiting(): Promise<void> {
  isOpening = true;
  try {
    while (waiting.length > 0) {
      const batch = waiting.splice(0, MAX_BATCH).filter(({ arrivedMs }) => steadyMs() - arrivedMs < LONGEST_WAIT_MS);
      const verdicts = await openBatch(batch);
      await mapInSlices(batch, ({ deliver }, at) => {
        const verdict = verdicts[at];
        if (verdict && !isRefusal(verdict)) deliver(verdict);
      });
      if (waiting.length < MAX_BATCH) await sleep(GATHER_MS);
    }
  } finally {
    isOpening = false;
  }
}

async function openBatch(batch: readonly Arrival[]): Promise<(Verdict | undefined)[]> {
  const known = batch.map(({ wrap }) => opened.get(wrap.id));
  const unknown = new Map(batch.filter((_, at) => !known[at]).map((arrival) => [arrival.wrap.id, arrival]));
  const arrivals = [...unknown.values()];
  const verdicts = await openAll(
    arrivals.map(({ wrap }) => wrap),
    arrivals.map(({ stream }) => stream),
  );
  const news = new Map(arrivals.map(({ wrap }, at) => [wrap.id, verdicts[at]]));
  for (const [id, verdict] of news) if (verdict) opened.set(id, verdict);
  return batch.map(({ wrap }, at) => known[at] ?? news.get(wrap.id));
}
