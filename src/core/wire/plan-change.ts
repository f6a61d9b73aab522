// What is subscribed to changes in bursts, and each change asks a relay anew. So changes wait for each other a little.
import type { NostrFilter } from '../contracts/events.ts';

const LONGEST_WAIT_MS = 5_000;
const WAIT_MS = 1_500;
/** Something new is wanted, and nothing less: somebody waits for it. */
const WIDENING_WAIT_MS = 150;

/** Changes that have not been applied yet. */
export interface PendingChange {
  readonly firstMs: number;
  /** When to apply them. */
  readonly dueMs: number;
}

/** Until when to wait. */
export function wireApplyDeadline(pending: PendingChange | undefined, nowMs: number, widening: boolean): PendingChange {
  const firstMs = pending?.firstMs ?? nowMs;
  const latestMs = firstMs + LONGEST_WAIT_MS;
  if (pending && nowMs >= Math.min(pending.dueMs, latestMs)) return { firstMs, dueMs: nowMs };
  return { firstMs, dueMs: Math.min(latestMs, nowMs + (widening ? WIDENING_WAIT_MS : WAIT_MS)) };
}

/** Whether the new filters bring everything that the old ones do. */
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
