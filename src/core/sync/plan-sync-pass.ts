import type { SyncPriority } from './types.ts';

/** A wanted topic that isn't running. */
export interface SyncCandidate {
  readonly topic: string;
  readonly priority: SyncPriority;
  /** How much longer it must not run at all. */
  readonly restMs: number;
  /** Runs even if its data is fresh. */
  readonly isForced: boolean;
  /** How much longer its last success counts as fresh. */
  readonly freshMs: number;
}

export interface SyncPlan {
  readonly start: readonly string[];
  /** Due, but without a free slot. */
  readonly queue: readonly string[];
  readonly later: readonly string[];
  /** In how many milliseconds the first of the later topics is due. */
  readonly nextInMs?: number;
}

const RANKS = { visible: 2, background: 1, prefetch: 0 } as const satisfies Record<SyncPriority, number>;
/** Background and prefetch topics share one slot. */
const SLOTS = { visible: 3, others: 1 };

const slotOf = (priority: SyncPriority) => (priority === 'visible' ? 'visible' : 'others');

export const highestPriority = (priorities: Iterable<SyncPriority>): SyncPriority =>
  [...priorities].reduce((highest, priority) => (RANKS[priority] > RANKS[highest] ? priority : highest), 'prefetch');

/** Determines which topics run next: highest priority first, then those due longest. */
export function planSyncPass(candidates: readonly SyncCandidate[], running: readonly SyncPriority[]): SyncPlan {
  const free = { ...SLOTS };
  for (const priority of running) free[slotOf(priority)]--;
  const queue = candidates
    .map((candidate) => ({ ...candidate, waitMs: waitOf(candidate) }))
    .toSorted((a, b) => RANKS[b.priority] - RANKS[a.priority] || a.waitMs - b.waitMs);
  const due = queue.filter(({ waitMs }) => waitMs <= 0);
  const later = queue.filter(({ waitMs }) => waitMs > 0);
  const start = due.filter(({ priority }) => free[slotOf(priority)]-- > 0);
  return {
    start: topicsOf(start),
    queue: topicsOf(due.filter((topic) => !start.includes(topic))),
    later: topicsOf(later),
    ...(later.length > 0 && { nextInMs: Math.min(...later.map(({ waitMs }) => waitMs)) }),
  };
}

/** Negative if the topic is overdue. */
const waitOf = ({ restMs, isForced, freshMs }: SyncCandidate): number =>
  isForced ? restMs : Math.max(restMs, freshMs);

const topicsOf = (candidates: readonly SyncCandidate[]): string[] => candidates.map(({ topic }) => topic);
