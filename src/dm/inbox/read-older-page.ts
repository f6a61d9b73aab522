import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';

/** More than relays send; each stops at its own limit. */
const SECOND_WRAPS = 10_000;

export interface OlderPage {
  readonly wraps: readonly NostrEvent[];
  /** From where to go on: that second is sent again, since more may lie in it. Nothing at the end. */
  readonly until?: number;
}

/** The next wraps down from a second, that one included. Without it, the newest. `ask` fails when there is no answer. */
export async function readOlderPage(
  ask: (bounds: NostrFilter) => Promise<readonly NostrEvent[]>,
  until: number | undefined,
  limit: number,
): Promise<OlderPage> {
  const wraps = await ask(until === undefined ? { limit } : { until, limit });
  if (wraps.length === 0) return { wraps };
  const oldest = Math.min(...wraps.map(({ created_at }) => created_at));
  if (until === undefined || oldest < until) return { wraps, until: oldest };
  // Nothing but this second has come: it is read to its end, and left behind.
  const second = await ask({ since: until, until, limit: SECOND_WRAPS });
  return { wraps: [...wraps, ...second], ...(until > 0 && { until: until - 1 }) };
}
