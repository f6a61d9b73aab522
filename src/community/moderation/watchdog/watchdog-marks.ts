import { CONTROL_WATCHDOG_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

/** How far a moderator has taken note of what is wrong among a community's entries. */
export interface WatchdogMark {
  /** Unix seconds. */
  readonly at: number;
  /** So many wraps that nobody can read were accepted. */
  readonly unreadable: number;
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
