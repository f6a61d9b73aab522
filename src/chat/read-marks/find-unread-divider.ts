export interface UnreadRow {
  readonly id: string;
  /** Unix seconds. */
  readonly createdAt: number;
  readonly author: string;
}

export interface UnreadDivider {
  /** The first row that somebody else wrote after the last visit. */
  readonly id: string | undefined;
  /** Older rows can't move it up any more. */
  readonly isSettled: boolean;
}

/** Where the new part of a conversation begins. `lastRead` is 0 for one that was never read. */
export function findUnreadDivider(
  rows: readonly UnreadRow[],
  lastRead: number,
  self: string | undefined,
  hasOlder: boolean,
): UnreadDivider {
  const [oldest] = rows;
  if (!oldest) return { id: undefined, isSettled: false };
  const first =
    lastRead > 0 ? rows.find(({ createdAt, author }) => createdAt > lastRead && author !== self) : undefined;
  return { id: first?.id, isSettled: lastRead === 0 || oldest.createdAt <= lastRead || !hasOlder };
}
