import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { CONTROL_WATCHDOG_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

/** What a moderator has already seen of the problems in a community's entries. */
export interface WatchdogMark {
  /** In unix seconds. */
  readonly at: number;
  /** Number of wraps that can't be decrypted, so that their authors are unknown. */
  readonly unreadable: number;
  /** Whether there are more entries than any device reads, so that valid ones may be missing. */
  readonly flooded: boolean;
}

const marks = new KvPrefixMap<unknown>({ prefix: CONTROL_WATCHDOG_PREFIX });

export const markIdOf = (viewer: Pubkey, communityId: CommunityId): string => `${viewer}:${communityId}`;

export const readWatchdogMark = (id: string): unknown => marks.get(id);
export const writeWatchdogMark = (id: string, mark: WatchdogMark): void => marks.set(id, mark);
export const watchdogMarksReady = (): Promise<void> => marks.ready();
export const subscribeWatchdogMarks = marks.subscribe.bind(marks);

/** Older builds only stored the time. */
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
  /** Whether most relays have answered. Before that, a lower number has no meaning. */
  readonly isRead: boolean;
}

/**
 * Lowers the mark when a number has decreased, so that a new increase triggers an alert. `undefined` if the mark stays
 * the same.
 */
export function lowerWatchdogMark(
  mark: WatchdogMark,
  { flooded, isRead, unreadable }: SeenTrouble,
): WatchdogMark | undefined {
  const isLess = unreadable < mark.unreadable || (mark.flooded && !flooded);
  if (!isRead || !isLess) return undefined;
  return { ...mark, unreadable: Math.min(unreadable, mark.unreadable), flooded: flooded && mark.flooded };
}
