import { useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import { findUnreadDivider, type UnreadDivider, type UnreadRow } from './find-unread-divider.ts';

interface Visit {
  readonly readKey: string;
  /** When the visit began; reading on must not move the divider. */
  readonly lastRead: number;
  readonly settled?: UnreadDivider;
  /** Nothing was new at first. What was written before this time, in unix seconds, has been missed and comes late. */
  readonly missedUntil?: number;
}

/** The first message that is new on this visit to a conversation. `rows` are oldest first. */
export function useUnreadDividerId(
  readKey: string,
  rows: readonly UnreadRow[],
  self: string | undefined,
  hasOlder = false,
): string | undefined {
  const { lastReadNow } = useReadMarker();
  const [known, setVisit] = useState<Visit>(() => ({ readKey, lastRead: lastReadNow(readKey) }));
  const visit = known.readKey === readKey ? known : { readKey, lastRead: lastReadNow(readKey) };
  const { lastRead, missedUntil = 0, settled } = visit;
  // Relays send the newest first, so each of these may stand above the last one.
  const missed = rows.find(
    ({ author, createdAt }) => createdAt > lastRead && createdAt < missedUntil && author !== self,
  );
  if (missed) {
    setVisit({ ...visit, settled: { id: missed.id, isSettled: true }, missedUntil: missed.createdAt });
    return missed.id;
  }
  const divider = settled ?? findUnreadDivider(rows, lastRead, self, hasOlder);
  if (visit !== known || (divider.isSettled && !settled)) {
    const until = divider.id || lastRead === 0 ? 0 : nowSeconds() + 1;
    setVisit(divider.isSettled ? { ...visit, settled: divider, missedUntil: until } : visit);
  }
  return divider.id;
}
