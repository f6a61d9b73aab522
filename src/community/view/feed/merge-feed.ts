import type { ChatRow } from '#src/community/sync/rows/types.ts';

export interface FeedChannel {
  /** What its readers see, in any order. */
  readonly shown: readonly ChatRow[];
  /** When its oldest message was written that has been read, if there may be older ones that have not. */
  readonly readSinceMs?: number;
}

export interface Feed {
  /** Newest first. */
  readonly messages: readonly ChatRow[];
  /** With what is older in single channels, for counts and searches. */
  readonly read: readonly ChatRow[];
  readonly hasMore: boolean;
}

/**
 * The messages of many channels as one list. It ends where the first channel may have a gap: below that point quiet
 * channels would seem to be the only ones.
 */
export function mergeFeed(channels: readonly FeedChannel[]): Feed {
  const endMs = Math.max(0, ...channels.map(({ readSinceMs = 0 }) => readSinceMs));
  const read = channels.flatMap(({ shown }) => shown);
  read.sort((a, b) => b.ms - a.ms || (a.rumorId < b.rumorId ? 1 : -1));
  return { messages: read.filter(({ ms }) => ms >= endMs), read, hasMore: endMs > 0 };
}
