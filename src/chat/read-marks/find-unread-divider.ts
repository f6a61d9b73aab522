export interface UnreadRow {
  readonly id: string;
  /** Unix seconds. */
  readonly createdAt: number;
  readonly author: string;
}

export interface UnreadDivider {
  /** The id of the first row by another person since the last visit. */
  readonly id: string | undefined;
  /** Loading older rows can no longer move the divider up. */
  readonly isSettled: boolean;
}

/** Finds where the unread part of a conversation begins. `lastRead` is 0 if it has never been read. */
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
