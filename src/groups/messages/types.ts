import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/** Nothing for a message that the relay has. */
export type SendStatus = 'pending' | 'failed';
/** By message. */
export type SendStatuses = Readonly<Record<string, SendStatus | undefined>>;

/** What is written here stands there before the relay has it. */
export interface UnsentMessages {
  readonly status: SendStatuses;
  /** Shows a signed message as one that is on its way. */
  readonly insertOptimistic: (event: NostrEvent) => void;
  readonly markSent: (id: string) => void;
  readonly markFailed: (id: string) => void;
  /** Discards a message that has not got out: it is never sent. */
  readonly removeOptimistic: (id: string) => void;
}

export interface RoomHistory {
  /** Resolves to how many messages were added; a failed page has added none. */
  readonly loadOlder: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
}

export interface RoomState extends UnsentMessages, RoomHistory {
  /** The date of the newest message, also where it was not drawn yet. */
  readonly latestSecs: () => number | undefined;
  readonly isLoading: boolean;
  /** The relay did not answer. What the device has stays. */
  readonly syncFailed: boolean;
}

export interface GroupMessages extends RoomState {
  /** Oldest first, with the replies in threads. */
  readonly data: readonly TimelineMessage[];
  /** An edited message is a new one: the id that it has now. Answers name the one that it had. */
  readonly currentIdOf: (id: string) => string;
}

export interface VelkMessages extends RoomState {
  /** Oldest first, without what stands in threads alone. */
  readonly timeline: readonly TimelineMessage[];
  readonly repliesByRoot: ReadonlyMap<string, readonly TimelineMessage[]>;
  readonly deletedIds: ReadonlySet<string>;
  /** All events of the channel, also those that change others. */
  readonly raw: readonly TimelineMessage[];
  readonly replyCountFor: (rootId: string) => number;
  readonly threadRepliesFor: (rootId: string) => readonly TimelineMessage[];
  /** Brings a thread that is older than what is loaded. */
  readonly fetchThread: (rootId: string) => Promise<void>;
  readonly mergeEvents: (events: readonly TimelineMessage[]) => void;
}
