import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

interface Range {
  readonly since: number;
  readonly until: number;
}

export interface RangeQuery extends Range {
  readonly limit: number;
  readonly signal: AbortSignal;
}

export interface WalkedRanges {
  readonly rows: ReadonlyMap<ChannelId, readonly PlainRumor[]>;
  /** Whether some messages are missing. */
  readonly isLimited: boolean;
}

const BUDGET = 128;
const LIMIT = 500;

/** Reads a time span of several channels. If a result is incomplete, reads both halves of the span separately. */
export async function walkChannelRanges(
  sources: readonly ChannelId[],
  span: Range,
  query: (source: ChannelId, range: RangeQuery) => Promise<{ events: readonly PlainRumor[]; complete: boolean }>,
  signal: AbortSignal,
  budget = BUDGET,
  limit = LIMIT,
): Promise<WalkedRanges> {
  const walks = sources.map((source) => ({ source, open: [span], rows: new Map<string, PlainRumor>() }));
  let [left, hasFailed] = [budget, false];
  const isOpen = () => walks.some(({ open }) => open.length > 0);
  while (left > 0 && isOpen()) {
    const turns = walks.filter(({ open }) => open.length > 0).slice(0, left);
    left -= turns.length;
    await Promise.all(
      turns.map(async ({ open, rows, source }) => {
        const { since, until } = open.pop()!;
        try {
          const { complete, events } = await query(source, { since, until, limit, signal });
          for (const event of events) rows.set(event.rumorId, event);
          if (complete) return;
          if (since >= until) hasFailed = true;
          const middle = Math.floor((since + until) / 2);
          if (since < until) open.push({ since, until: middle }, { since: middle + 1, until });
        } catch {
          signal.throwIfAborted();
          hasFailed = true;
        }
      }),
    );
    signal.throwIfAborted();
  }
  return {
    rows: new Map(walks.map(({ rows, source }) => [source, [...rows.values()]])),
    isLimited: hasFailed || isOpen(),
  };
}
