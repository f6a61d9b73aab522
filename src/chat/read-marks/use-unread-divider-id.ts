'use no memo';

import { useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import { findUnreadDivider, type UnreadDivider, type UnreadRow } from './find-unread-divider.ts';

interface Visit {
  readonly readKey: string;
  /** The read position when the visit began. Reading on must not move the divider. */
  readonly lastRead: number;
  readonly settled?: UnreadDivider;
  /**
   * Set if nothing was unread at first. Messages dated before this time, in Unix seconds, were missed and arrive late.
   */
  readonly missedUntil?: number;
}

/** The id of the first message that is unread on this visit. `rows` must be oldest first. */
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
  // Relays send the newest messages first, so each missed one may be above the previous.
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
