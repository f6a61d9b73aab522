// Tracks how far a guestbook has been read on one relay. All times are relay time, in seconds.
import { planeReadName } from '#src/core/names/kv-prefixes.ts';
import { ReadPositions } from '#src/core/relay/read-positions.ts';

/** A backward walk from `until`, by default now, to `since`. */
export interface GuestbookPass {
  readonly since: number;
  readonly until?: number;
  readonly began: number;
}

export interface GuestbookCursor {
  /** Everything older has been read. */
  readonly cursor: number;
  /** When the last walk over the complete guestbook started. */
  readonly wholeAt?: number;
  /** An interrupted walk, to be continued. */
  readonly pass?: GuestbookPass;
}

const OVERLAP_SECS = 3_600;
const WHOLE_READ_INTERVAL_SECS = 86_400;
const SPARED_SECS = 3_600;

export const guestbookCursors = new ReadPositions<GuestbookCursor>({
  nameOf: planeReadName,
  newestOf: ({ cursor, pass, wholeAt = 0 }) => Math.max(cursor, pass?.began ?? 0, wholeAt),
  parse: parseGuestbookCursor,
});

export function planGuestbookPass(stored: GuestbookCursor | undefined, nowSecs: number): GuestbookPass {
  if (stored?.pass) return stored.pass;
  const { cursor = 0, wholeAt } = stored ?? {};
  // Times in the future come from a clock that was ahead.
  const isFresh =
    wholeAt !== undefined && Math.max(wholeAt, cursor) <= nowSecs && nowSecs - wholeAt < WHOLE_READ_INTERVAL_SECS;
  return { since: isFresh ? Math.max(0, cursor - OVERLAP_SECS) : 0, began: nowSecs };
}

/** `stoppedAt`: the second at which the walk was interrupted. */
export function nextGuestbookCursor(
  stored: GuestbookCursor | undefined,
  { began, since }: GuestbookPass,
  stoppedAt?: number,
): GuestbookCursor {
  const { cursor = 0, wholeAt } = stored ?? {};
  const kept = wholeAt === undefined ? {} : { wholeAt };
  if (stoppedAt !== undefined) return { cursor, ...kept, pass: { since, until: stoppedAt, began } };
  return { cursor: since === 0 ? began : Math.max(cursor, began), ...(since === 0 ? { wholeAt: began } : kept) };
}

/**
 * Another relay has sent the complete guestbook. This one may have additional entries, so it is read later in the
 * background.
 */
export const readWholeLater = (cursor: GuestbookCursor): GuestbookCursor => ({
  ...cursor,
  wholeAt: cursor.cursor - WHOLE_READ_INTERVAL_SECS + SPARED_SECS,
});

function parseGuestbookCursor(value: unknown): GuestbookCursor | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const { cursor, pass, wholeAt } = value as Partial<GuestbookCursor>;
  const numbers = [cursor, wholeAt ?? 0, pass?.since ?? 0, pass?.until ?? 0, pass?.began ?? 0];
  return numbers.every(Number.isFinite) ? (value as GuestbookCursor) : undefined;
}
