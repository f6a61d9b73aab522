import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/** Undefined for a message that the relay has. */
export type SendStatus = 'pending' | 'failed';
/** By message id. */
export type SendStatuses = Readonly<Record<string, SendStatus | undefined>>;

/** Messages are shown before the relay has them. */
export interface UnsentMessages {
  readonly status: SendStatuses;
  /** Adds a signed message that is still being sent. */
  readonly insertOptimistic: (event: NostrEvent) => void;
  readonly markSent: (id: string) => void;
  readonly markFailed: (id: string) => void;
  /** Discards an unsent message, so that it is never sent. */
  readonly removeOptimistic: (id: string) => void;
}

export interface RoomHistory {
  /** Resolves to the number of messages added; 0 when loading failed. */
  readonly loadOlder: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
}

export interface RoomState extends UnsentMessages, RoomHistory {
  /** The date of the newest message, even if it hasn't been rendered yet. */
  readonly latestSecs: () => number | undefined;
  readonly isLoading: boolean;
  /** Whether the relay didn't answer. Messages from the device are still shown. */
  readonly syncFailed: boolean;
}

export interface GroupMessages extends RoomState {
  /** Oldest first, including replies in threads. */
  readonly data: readonly TimelineMessage[];
  /** Maps an old id of an edited message to its current one. Replies refer to the old id. */
  readonly currentIdOf: (id: string) => string;
}

export interface VelkMessages extends RoomState {
  /** Oldest first, without messages that are only in threads. */
  readonly timeline: readonly TimelineMessage[];
  readonly repliesByRoot: ReadonlyMap<string, readonly TimelineMessage[]>;
  readonly deletedIds: ReadonlySet<string>;
  /** All events of the channel, including edits and deletions. */
  readonly raw: readonly TimelineMessage[];
  readonly replyCountFor: (rootId: string) => number;
  readonly threadRepliesFor: (rootId: string) => readonly TimelineMessage[];
  /** Loads a thread that is older than the loaded messages. */
  readonly fetchThread: (rootId: string) => Promise<void>;
  readonly mergeEvents: (events: readonly TimelineMessage[]) => void;
}
