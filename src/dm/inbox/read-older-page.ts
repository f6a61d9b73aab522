import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';

/** Higher than any relay's own limit. */
const SECOND_WRAPS = 10_000;

export interface OlderPage {
  readonly wraps: readonly NostrEvent[];
  /**
   * Where the next page starts. It includes this second again, since the relay may have more of it. Undefined at the
   * end.
   */
  readonly until?: number;
}

/**
 * The next older wraps up to and including the second `until`; without it, the newest. `ask` must reject when there is
 * no answer.
 */
export async function readOlderPage(
  ask: (bounds: NostrFilter) => Promise<readonly NostrEvent[]>,
  until: number | undefined,
  limit: number,
): Promise<OlderPage> {
  const wraps = await ask(until === undefined ? { limit } : { until, limit });
  if (wraps.length === 0) return { wraps };
  const oldest = Math.min(...wraps.map(({ created_at }) => created_at));
  if (until === undefined || oldest < until) return { wraps, until: oldest };
  // The page contains only this second, so all of it is read before moving on.
  const second = await ask({ since: until, until, limit: SECOND_WRAPS });
  return { wraps: [...wraps, ...second], ...(until > 0 && { until: until - 1 }) };
}
