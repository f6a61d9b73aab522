import { useState } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { StableResults } from '#src/core/stable-results.ts';
import { groupThreadReplyTags, threadRootIdOf } from '#src/chat/timeline/fold/thread-tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { groupMessagesKey } from './message-keys.ts';
import { useGroupFold } from './use-group-fold.ts';
import { useRelatedEvents } from './use-room-events.ts';
import type { GroupMessage } from './use-send-to-group.ts';

const NONE: readonly TimelineMessage[] = [];
const REPLY_KINDS = [CHAT_MESSAGE_KIND, COMMENT_KIND];
const REPLIES_OF_EACH = 20;

interface GroupReplies {
  readonly replyCountFor: (id: string) => number;
  /** Oldest first. */
  readonly threadRepliesFor: (id: string) => readonly TimelineMessage[];
}

/** The replies in the threads of these messages. */
export function useGroupReplyCounts(relayUrl: RelayUrl, groupId: string, ids: readonly string[]): GroupReplies {
  const events = useRelatedEvents({
    relayUrl,
    groupId,
    messagesKey: groupMessagesKey(relayUrl, groupId),
    ids,
    filtersFor: (roots) => [
      { kinds: [CHAT_MESSAGE_KIND], '#e': roots, '#h': [groupId], limit: REPLIES_OF_EACH * roots.length },
      { kinds: [COMMENT_KIND], '#E': roots, '#h': [groupId], limit: REPLIES_OF_EACH * roots.length },
    ],
  });
  const { currentIdOf, messages } = useGroupFold(relayUrl, groupId, events, REPLY_KINDS);
  const byRoot = groupBy(messages, (message) => {
    const rootId = threadRootIdOf(message);
    return rootId && currentIdOf(rootId);
  });
  const [known] = useState(() => new StableResults((_, replies: readonly TimelineMessage[]) => replies));
  const threadRepliesFor = (id: string) => known.get(id, byRoot.get(id) ?? NONE);
  return { threadRepliesFor, replyCountFor: (id) => threadRepliesFor(id).length };
}

/** `send` comes from `useSendToGroup`. */
export function useSendGroupThreadReply(
  relayUrl: RelayUrl,
  groupId: string,
  send: (message: GroupMessage) => Promise<void>,
): (parent: TimelineMessage, content: string, extraTags?: readonly string[][]) => Promise<void> {
  return async (parent, content, extraTags = []) => {
    const tags = groupThreadReplyTags(parent, groupId, relayUrl);
    const isSaid = ([name, value]: readonly string[]) => tags.some((tag) => tag[0] === name && tag[1] === value);
    const others = extraTags.filter((tag) => tag[0] !== 'h' && tag[0] !== 'e' && !isSaid(tag));
    await send({ kind: CHAT_MESSAGE_KIND, content, tags: [...tags, ...others] });
  };
}
