// How far a history on relays has been read. Several readers may move one cursor, so each step is merged into what is
// there: what was covered stays covered, and nothing counts as covered that was not read.

/** Times are those of wraps, in unix seconds. */
export interface ScopeCursor {
  /** Which streams it was read from. Other streams need a new cursor. */
  readonly streams: string;
  /** Everything from here down to `oldest` is covered; 0 when nothing is. */
  readonly newest: number;
  readonly oldest: number;
  /** There is nothing below `oldest`. */
  readonly exhausted: boolean;
  /** Covered as well, from `top` down to `until`; between `until` and `newest` something is missing. */
  readonly bridge?: { readonly top: number; readonly until: number };
  /** The device has nothing yet, or has lost its copy: wraps that were seen before have to be opened again. */
  readonly reopen?: boolean;
}

export interface ScopeCursorPatch extends Partial<Omit<ScopeCursor, 'bridge'>> {
  /** `null` when nothing is missing any more. */
  readonly bridge?: ScopeCursor['bridge'] | null;
}

export const newScopeCursor = (streams: string): ScopeCursor => ({ streams, newest: 0, oldest: 0, exhausted: false });

/** Clocks differ: so much before the newest second is read again. */
export const OVERLAP_SECS = 600;

/** Whether it is from a clock that ran ahead. What has come since would be taken for read. */
export const isAhead = ({ newest }: ScopeCursor, nowSecs: number): boolean => newest > nowSecs + OVERLAP_SECS;

/** Whether nothing is missing from `sinceSecs` on. Where nobody has written yet, nothing is. */
export const isWholeSince = ({ bridge, exhausted, newest, oldest, reopen }: ScopeCursor, sinceSecs: number): boolean =>
  !bridge && (newest > 0 ? exhausted || (oldest > 0 && oldest <= sinceSecs) : !reopen);

/** The live subscription has left out what came before `untilSecs`, and nothing since then. */
export function withHole(cursor: ScopeCursor, untilSecs: number, nowSecs: number): ScopeCursor {
  const { bridge, newest } = cursor;
  if (newest === 0 || untilSecs <= Math.max(newest, bridge?.top ?? 0)) return cursor;
  const until = untilSecs + 1;
  return { ...cursor, bridge: { top: Math.max(until, nowSecs - OVERLAP_SECS), until } };
}

/** The cursor after a reader's step. A step through other streams than the cursor's changes nothing. */
export function mergeScopeCursor(stored: ScopeCursor = newScopeCursor(''), patch: ScopeCursorPatch): ScopeCursor {
  const { streams = stored.streams, exhausted = stored.exhausted, reopen = stored.reopen } = patch;
  if (stored.streams && stored.streams !== streams) return stored;
  const newest = Math.max(stored.newest, patch.newest ?? 0);
  const oldest = stored.oldest && patch.oldest ? Math.min(stored.oldest, patch.oldest) : stored.oldest || patch.oldest;
  const bridge = patch.bridge === undefined ? stored.bridge : patch.bridge;
  // A bottom without a top covers nothing: what has come since would be taken for read.
  if (newest === 0) return { ...newScopeCursor(streams), ...(reopen && { reopen }) };
  return {
    streams,
    newest,
    oldest: oldest ?? 0,
    exhausted,
    ...(bridge && bridge.until > newest && { bridge }),
    ...(reopen && { reopen }),
  };
}

/** What several relays cover together. */
export function joinScopeCursors(cursors: readonly ScopeCursor[]): ScopeCursorPatch {
  const spans = cursors
    .filter(({ newest }) => newest > 0)
    .flatMap(({ newest, oldest, exhausted, bridge }) => [
      { top: newest, oldest, until: exhausted ? 0 : oldest },
      ...(bridge ? [{ top: bridge.top, oldest: bridge.until, until: bridge.until }] : []),
    ])
    .toSorted((a, b) => b.top - a.top);
  const joined: typeof spans = [];
  for (const span of spans) {
    const above = joined.at(-1);
    if (!above || span.top < above.until - 1) joined.push(span);
    else {
      const [oldest, until] = [Math.min(above.oldest, span.oldest), Math.min(above.until, span.until)];
      joined[joined.length - 1] = { top: above.top, oldest, until };
    }
  }
  const [first, second] = joined;
  if (!first) return {};
  const { top: newest, oldest } = second ?? first;
  return { newest, oldest, bridge: second ? { top: first.top, until: first.until } : null };
}
