import type { TimelineMessage } from '../../timeline/fold/types.ts';

/** What has been written in a conversation since it was opened. All that was there before is history. */
export interface ArrivalLog {
  readonly sinceSecs: number;
  /** When each was written that has been noted. */
  readonly known: ReadonlyMap<string, number>;
  /** Those of which nobody has been told. */
  readonly waiting: readonly string[];
}

/** Messages overtake each other: one that comes this much after a newer one is still new. */
const LATE_SECS = 60;

export const emptyLog = (openedSecs: number): ArrivalLog => ({
  sinceSecs: openedSecs,
  known: new Map(),
  waiting: [],
});

/** With what is new in a list that begins with its oldest message. */
export function foldArrivals(log: ArrivalLog, messages: readonly TimelineMessage[], nowSecs: number): ArrivalLog {
  const oldest = messages.findLastIndex(({ created_at }) => created_at < log.sinceSecs) + 1;
  const arrived = messages.slice(oldest).filter(({ id }) => !log.known.has(id));
  if (arrived.length === 0) return log;
  // A clock that runs ahead must not make history of what others write meanwhile.
  const newestSecs = Math.min(messages.at(-1)?.created_at ?? 0, nowSecs);
  const sinceSecs = Math.max(log.sinceSecs, newestSecs - LATE_SECS);
  const known = [...log.known, ...arrived.map(({ created_at, id }) => [id, created_at] as const)];
  return {
    sinceSecs,
    known: new Map(known.filter(([, secs]) => secs >= sinceSecs)),
    waiting: [...log.waiting, ...arrived.map(({ id }) => id)],
  };
}
