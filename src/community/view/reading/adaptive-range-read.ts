// Reads a history forwards. Stores and relays give the newest of what they are asked for, so only a span of time that
// came back whole can be followed by the next one. How many messages a span holds shows when it is read.

export interface RangeRead {
  readonly count: number;
  /** Nothing is missing. */
  readonly complete: boolean;
  readonly failed?: boolean;
}

interface AdaptiveRange {
  /** In unix seconds, both included. */
  readonly from: number;
  readonly ceiling: number;
  /** How many messages are enough. */
  readonly want: number;
  readonly spanSecs: number;
  readonly maxReads: number;
  readonly signal: AbortSignal;
  readonly read: (since: number, until: number) => Promise<RangeRead>;
}

export interface AdaptiveRangeResult {
  readonly count: number;
  /** Everything up to this second has been read; the one before `from` when nothing was. */
  readonly coveredTo: number;
  readonly failed: boolean;
}

export async function adaptiveRangeRead(range: AdaptiveRange): Promise<AdaptiveRangeResult> {
  const { ceiling, maxReads, read, signal, want } = range;
  let since = range.from;
  let span = Math.max(0, Math.floor(range.spanSecs));
  let count = 0;
  const result = (failed: boolean): AdaptiveRangeResult => ({ count, coveredTo: since - 1, failed });
  for (let reads = 0; reads < maxReads && since <= ceiling && count < want && !signal.aborted; reads++) {
    const until = Math.min(ceiling, since + span);
    const answer = await read(since, until);
    if (answer.failed) return result(true);
    if (!answer.complete && until > since) {
      span = Math.floor((until - since) / 2);
      continue;
    }
    count += answer.count;
    since = until + 1;
    span = Math.max(1, span * 2);
  }
  return result(false);
}
