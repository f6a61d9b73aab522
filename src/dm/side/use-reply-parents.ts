import { skipToken, useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { unseenKeys } from '#src/chat/timeline/room/unseen-keys.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { splitPeerKey } from '../conversation-key.ts';
import { findDm17Messages } from '../store/conversation-rows.ts';
import { dm17Message } from '../transport/display-messages.ts';
import type { DmConversationKey } from '../types.ts';

/** Messages that others in a conversation reply to. */
const dmReplyParentsKey = (pubkey = '', conversation = '', ids: readonly string[] = []) =>
  ['dm17', 'reply-parents', pubkey, conversation, ids.join(',')] as const;

const STALE_MS = 30_000;
const NONE: ReadonlyMap<string, TimelineMessage> = new Map();

/** Messages that `messages` reply to but that aren't among them. Read from this device. */
export function useDm17ReplyParents(
  conversation: DmConversationKey,
  messages: readonly TimelineMessage[],
  parentIdOf: (message: TimelineMessage) => string | undefined,
): ReadonlyMap<string, TimelineMessage> {
  const self = useCurrentUser().user?.pubkey;
  const ids = unseenKeys(messages, new Set(messages.map(({ id }) => id)), parentIdOf);
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dmReplyParentsKey(self, conversation, ids),
    queryFn:
      self && ids.length > 0
        ? async ({ signal }) => [...(await findDm17Messages(self, splitPeerKey(conversation), ids, { signal }))]
        : skipToken,
    staleTime: STALE_MS,
    placeholderData: (before, last) =>
      last?.queryKey[2] === self && last?.queryKey[3] === conversation ? before : undefined,
  });
  // A reply refers to the version that it answered, so the current version is returned under that id.
  return data?.length ? new Map(data.map(([id, row]) => [id, { ...dm17Message(row), id }])) : NONE;
}
