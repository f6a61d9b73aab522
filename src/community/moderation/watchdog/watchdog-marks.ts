import { CONTROL_WATCHDOG_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

/** How far a moderator has taken note of what is wrong among a community's entries. */
export interface WatchdogMark {
  /** Unix seconds. */
  readonly at: number;
  /** How many wraps nobody can open, nor trace to anybody. */
  readonly unreadable: number;
  /** There is more than any device reads, so that what counts may be missing. */
  readonly flooded: boolean;
}

const marks = new KvPrefixMap<unknown>({ prefix: CONTROL_WATCHDOG_PREFIX });

export const markIdOf = (viewer: string, communityId: string): string => `${viewer}:${communityId}`;

export const readWatchdogMark = (id: string): unknown => marks.get(id);
export const writeWatchdogMark = (id: string, mark: WatchdogMark): void => marks.set(id, mark);
export const watchdogMarksReady = (): Promise<void> => marks.ready();
export const subscribeWatchdogMarks = marks.subscribe.bind(marks);

/** Older builds kept the time alone. */
export function parseWatchdogMark(stored: unknown): WatchdogMark {
  if (typeof stored === 'number') return { at: stored, unreadable: 0, flooded: false };
  const { at, flooded, unreadable } = (typeof stored === 'object' && stored ? stored : {}) as Record<string, unknown>;
  return {
    at: typeof at === 'number' ? at : 0,
    unreadable: typeof unreadable === 'number' ? unreadable : 0,
    flooded: flooded === true,
  };
}

export interface SeenTrouble extends Omit<WatchdogMark, 'at'> {
  /** Most relays have shown what they hold: before that, less than last time says nothing. */
  readonly isRead: boolean;
}

/** What has gone down alerts again when it rises. Nothing when the mark holds as it is. */
export function lowerWatchdogMark(
  mark: WatchdogMark,
  { flooded, isRead, unreadable }: SeenTrouble,
): WatchdogMark | undefined {
  const isLess = unreadable < mark.unreadable || (mark.flooded && !flooded);
  if (!isRead || !isLess) return undefined;
  return { ...mark, unreadable: Math.min(unreadable, mark.unreadable), flooded: flooded && mark.flooded };
}
