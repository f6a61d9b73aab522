import { newScopeCursor, OVERLAP_SECS, type ScopeCursor, type ScopeCursorPatch } from './scope-cursor.ts';

/** Marks a gap: the live subscription has left out messages before `untilSecs`, but none since. */
export function withHole(cursor: ScopeCursor, untilSecs: number, nowSecs: number): ScopeCursor {
  const { bridge, newest } = cursor;
  if (newest === 0 || untilSecs <= Math.max(newest, bridge?.top ?? 0)) return cursor;
  const until = untilSecs + 1;
  return { ...cursor, bridge: { top: Math.max(until, nowSecs - OVERLAP_SECS), until } };
}

/** Merges a reader's step into the cursor. Steps for other streams are ignored. */
export function mergeScopeCursor(stored: ScopeCursor = newScopeCursor(''), patch: ScopeCursorPatch): ScopeCursor {
  const { streams = stored.streams, exhausted = stored.exhausted, reopen = stored.reopen } = patch;
  const hidden = [...new Set([...(stored.hidden ?? []), ...(patch.hidden ?? [])])];
  if (stored.streams && stored.streams !== streams) return stored;
  const newest = Math.max(stored.newest, patch.newest ?? 0);
  const oldest = stored.oldest && patch.oldest ? Math.min(stored.oldest, patch.oldest) : stored.oldest || patch.oldest;
  const bridge = patch.bridge === undefined ? stored.bridge : patch.bridge;
  // A lower end without an upper one covers nothing, because newer messages would count as read.
  if (newest === 0) return { ...newScopeCursor(streams), ...(reopen && { reopen }) };
  return {
    streams,
    newest,
    oldest: oldest ?? 0,
    exhausted,
    ...(bridge && bridge.until > newest && { bridge }),
    ...(reopen && { reopen }),
    ...(hidden.length > 0 && { hidden }),
  };
}

/** The range that several relays cover together. */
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
