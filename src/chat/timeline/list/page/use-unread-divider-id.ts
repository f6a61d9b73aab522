import { useState } from 'react';
import { useReadMarker } from '#src/accounts/settings/read-state-context.ts';
import { findUnreadDivider, type UnreadDivider, type UnreadRow } from './find-unread-divider.ts';

interface Visit {
  readonly readKey: string;
  /** When the visit began; reading on must not move the divider. */
  readonly lastRead: number;
  readonly settled?: UnreadDivider;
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
  const divider = visit.settled ?? findUnreadDivider(rows, visit.lastRead, self, hasOlder);
  if (visit !== known || (divider.isSettled && !visit.settled)) {
    setVisit(divider.isSettled ? { ...visit, settled: divider } : visit);
  }
  return divider.id;
}
