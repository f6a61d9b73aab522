// Reads a history forwards. Stores and relays return the newest matching events, so the next time span can only be read
// once the current one was complete. The length of the span adapts to the number of messages found.

export interface RangeRead {
  readonly count: number;
  /** Whether the span was read without gaps. */
  readonly complete: boolean;
  readonly failed?: boolean;
}

interface AdaptiveRange {
  /** In unix seconds, both inclusive. */
  readonly from: number;
  readonly ceiling: number;
  /** The number of messages after which to stop. */
  readonly want: number;
  readonly spanSecs: number;
  readonly maxReads: number;
  readonly signal: AbortSignal;
  readonly read: (since: number, until: number) => Promise<RangeRead>;
}

export interface AdaptiveRangeResult {
  readonly count: number;
  /** Everything up to this second has been read. If nothing was, this is `from` - 1. */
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
