import type { ChannelId } from '#src/core/contracts/ids.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { ChatRow } from '#src/community/sync/rows/types.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { openedRumorToEvent } from '../transport/display-events.ts';
import { tombstoneRoot } from '#src/chat/timeline/list/threads/tombstone.ts';

export interface ThreadOfMine {
  /** A placeholder if the first message isn't loaded. */
  readonly root: TimelineMessage;
  readonly channelIdHex: ChannelId;
  readonly replyCount: number;
  /** In unix seconds. */
  readonly lastReplyAt: number;
  readonly lastReplyBy: string;
  /** Authors of replies, the latest first. */
  readonly participants: readonly string[];
}

/** The threads that a user started or replied to, sorted by latest reply. */
export function foldParticipatedThreads(
  messagesByChannel: ReadonlyMap<ChannelId, readonly ChatRow[]>,
  self: string,
): ThreadOfMine[] {
  const threads: ThreadOfMine[] = [];
  for (const [channelIdHex, messages] of messagesByChannel) {
    for (const [rootId, replies] of repliesByRoot(messages)) {
      const root = messages.find(({ rumorId }) => rumorId === rootId);
      const [newest] = replies;
      // Replies name the author of the first message, which may not be loaded.
      const isMine = root ? root.author === self : replies.some(({ tags }) => tagValue(tags, 'P') === self);
      if (!newest || !(isMine || replies.some(({ author }) => author === self))) continue;
      threads.push({
        root: root ? openedRumorToEvent(root) : tombstoneRoot(rootId),
        channelIdHex,
        replyCount: replies.length,
        lastReplyAt: Math.floor(newest.ms / 1000),
        lastReplyBy: newest.author,
        participants: [...new Set(replies.map(({ author }) => author))],
      });
    }
  }
  return threads.sort((a, b) => b.lastReplyAt - a.lastReplyAt);
}

/** Newest first. */
function repliesByRoot(messages: readonly ChatRow[]): ReadonlyMap<string, readonly ChatRow[]> {
  const byRoot = new Map<string, ChatRow[]>();
  for (const message of messages.toSorted((a, b) => b.ms - a.ms)) {
    const rootId = commentRootEventId(message);
    if (rootId !== undefined) appendTo(byRoot, rootId, message);
  }
  return byRoot;
}
