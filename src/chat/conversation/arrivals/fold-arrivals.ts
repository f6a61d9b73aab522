import type { TimelineMessage } from '../../timeline/fold/types.ts';

/** Tracks the messages that have arrived since a conversation was opened. Everything before is history. */
export interface ArrivalLog {
  readonly sinceSecs: number;
  /** The timestamps of messages that have already been processed, by id. */
  readonly known: ReadonlyMap<string, number>;
  /** The ids of messages that haven't been announced yet. */
  readonly waiting: readonly string[];
}

/** Messages can arrive out of order: one that is this much older than the newest still counts as new. */
const LATE_SECS = 60;

export const emptyLog = (openedSecs: number): ArrivalLog => ({
  sinceSecs: openedSecs,
  known: new Map(),
  waiting: [],
});

/** Adds the new messages of a list, which must be oldest first. */
export function foldArrivals(log: ArrivalLog, messages: readonly TimelineMessage[], nowSecs: number): ArrivalLog {
  const oldest = messages.findLastIndex(({ created_at }) => created_at < log.sinceSecs) + 1;
  const arrived = messages.slice(oldest).filter(({ id }) => !log.known.has(id));
  if (arrived.length === 0) return log;
  // A message dated in the future must not make later ones count as history.
  const newestSecs = Math.min(messages.at(-1)?.created_at ?? 0, nowSecs);
  const sinceSecs = Math.max(log.sinceSecs, newestSecs - LATE_SECS);
  const known = [...log.known, ...arrived.map(({ created_at, id }) => [id, created_at] as const)];
  return {
    sinceSecs,
    known: new Map(known.filter(([, secs]) => secs >= sinceSecs)),
    waiting: [...log.waiting, ...arrived.map(({ id }) => id)],
  };
}
