// Tracks how far a history on relays has been read. Several readers may move the same cursor, so each step is merged:
// covered ranges stay covered, and unread ones never count as covered.

/** All times are timestamps of wraps, in unix seconds. */
export interface ScopeCursor {
  /** The streams that were read. Other streams need a new cursor. */
  readonly streams: string;
  /** Everything from here down to `oldest` is covered. 0 if nothing is. */
  readonly newest: number;
  readonly oldest: number;
  /** Whether there is nothing older than `oldest`. */
  readonly exhausted: boolean;
  /** A second covered range, from `top` down to `until`. Messages between `until` and `newest` are missing. */
  readonly bridge?: { readonly top: number; readonly until: number };
  /** Whether the device has no messages or lost them, so that known wraps have to be opened again. */
  readonly reopen?: boolean;
  /** Streams that the relay may have hidden. Once it shows them, the scope has to be read again. */
  readonly hidden?: readonly string[];
}

export interface ScopeCursorPatch extends Partial<Omit<ScopeCursor, 'bridge'>> {
  /** `null` when nothing is missing any more. */
  readonly bridge?: ScopeCursor['bridge'] | null;
}

export const newScopeCursor = (streams: string): ScopeCursor => ({ streams, newest: 0, oldest: 0, exhausted: false });

/** Because clocks differ, this much before `newest` is read again. */
export const OVERLAP_SECS = 600;

/** Whether nothing is missing after `sinceSecs`. Also `true` if there are no messages yet. */
export const isWholeSince = ({ bridge, exhausted, newest, oldest, reopen }: ScopeCursor, sinceSecs: number): boolean =>
  !bridge && (newest > 0 ? exhausted || (oldest > 0 && oldest <= sinceSecs) : !reopen);
