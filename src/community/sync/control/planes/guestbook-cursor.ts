// How far a guestbook has been read on one relay. All times are the relays', in seconds.

/** A walk back in time, from `until` or now to `since`. */
export interface GuestbookPass {
  readonly since: number;
  readonly until?: number;
  readonly began: number;
}

export interface GuestbookCursor {
  /** Everything older has been read. */
  readonly cursor: number;
  /** When the last walk began that went back to the first entry. */
  readonly wholeAt?: number;
  /** A walk that was cut short, from where it goes on. */
  readonly pass?: GuestbookPass;
}

const OVERLAP_SECS = 3_600;
const WHOLE_READ_INTERVAL_SECS = 86_400;
const SPARED_SECS = 3_600;

export function planGuestbookPass(stored: GuestbookCursor | undefined, nowSecs: number): GuestbookPass {
  if (stored?.pass) return stored.pass;
  const { cursor = 0, wholeAt } = stored ?? {};
  // A time ahead of now is from a clock that ran ahead.
  const isFresh =
    wholeAt !== undefined && Math.max(wholeAt, cursor) <= nowSecs && nowSecs - wholeAt < WHOLE_READ_INTERVAL_SECS;
  return { since: isFresh ? Math.max(0, cursor - OVERLAP_SECS) : 0, began: nowSecs };
}

/** `stoppedAt`: the second at which the walk was cut short. */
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

/** Another relay has sent the whole guestbook. What it lacks may stand here, so this one has its turn when nobody waits. */
export const readWholeLater = (cursor: GuestbookCursor): GuestbookCursor => ({
  ...cursor,
  wholeAt: cursor.cursor - WHOLE_READ_INTERVAL_SECS + SPARED_SECS,
});

export function parseGuestbookCursor(value: unknown): GuestbookCursor | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const { cursor, pass, wholeAt } = value as Partial<GuestbookCursor>;
  const numbers = [cursor, wholeAt ?? 0, pass?.since ?? 0, pass?.until ?? 0, pass?.began ?? 0];
  return numbers.every(Number.isFinite) ? (value as GuestbookCursor) : undefined;
}
