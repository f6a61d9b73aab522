// The subscribed filters change in bursts, and each change causes a new request per relay. So changes are delayed a
// little and applied together.
import type { NostrFilter } from '../contracts/events.ts';

const LONGEST_WAIT_MS = 5_000;
const WAIT_MS = 1_500;
/** If filters only grow, a screen is waiting for the new events. */
const WIDENING_WAIT_MS = 150;

/** Changes that haven't been applied yet. */
export interface PendingChange {
  readonly firstMs: number;
  /** When they are applied. */
  readonly dueMs: number;
}

/** Determines when to apply the pending changes. */
export function wireApplyDeadline(pending: PendingChange | undefined, nowMs: number, widening: boolean): PendingChange {
  const firstMs = pending?.firstMs ?? nowMs;
  const latestMs = firstMs + LONGEST_WAIT_MS;
  if (pending && nowMs >= Math.min(pending.dueMs, latestMs)) return { firstMs, dueMs: nowMs };
  return { firstMs, dueMs: Math.min(latestMs, nowMs + (widening ? WIDENING_WAIT_MS : WAIT_MS)) };
}

/** Whether the new filters match everything that the old ones do. */
export const filtersWiden = (before: readonly NostrFilter[], after: readonly NostrFilter[]): boolean =>
  before.every((old) => after.some((next) => filterCovers(next, old)));

function filterCovers(next: NostrFilter, old: NostrFilter): boolean {
  const keys = new Set([...Object.keys(next), ...Object.keys(old)]) as Set<keyof NostrFilter>;
  return [...keys].every((key) => {
    const [wanted, had] = [next[key], old[key]];
    if (!Array.isArray(wanted) || !Array.isArray(had)) return wanted === had;
    const values = new Set<unknown>(wanted);
    return had.every((value) => values.has(value));
  });
}
