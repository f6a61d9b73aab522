import type { ChatRow } from '#src/community/sync/rows/types.ts';

export interface FeedChannel {
  /** The visible messages, in any order. */
  readonly shown: readonly ChatRow[];
  /** Time of the oldest message read, if there may be older ones. */
  readonly readSinceMs?: number;
}

export interface Feed {
  /** Newest first. */
  readonly messages: readonly ChatRow[];
  /** Also includes older messages of individual channels, for counts and searches. */
  readonly read: readonly ChatRow[];
  readonly hasMore: boolean;
}

/**
 * Merges the messages of many channels into one list. The list ends where the first channel may have a gap, because
 * below that, only messages of quiet channels would appear.
 */
export function mergeFeed(channels: readonly FeedChannel[]): Feed {
  const endMs = Math.max(0, ...channels.map(({ readSinceMs = 0 }) => readSinceMs));
  const read = channels.flatMap(({ shown }) => shown);
  read.sort((a, b) => b.ms - a.ms || (a.rumorId < b.rumorId ? 1 : -1));
  return { messages: read.filter(({ ms }) => ms >= endMs), read, hasMore: endMs > 0 };
}
