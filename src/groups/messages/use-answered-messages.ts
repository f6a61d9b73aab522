import { isHex64, type RelayUrl } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { unseenKeys } from '#src/chat/timeline/room/unseen-keys.ts';
import { useGroupAdmins } from '../data/use-group-admins.ts';
import { findDeletions } from '../model/deleted-events.ts';
import { DELETE_GROUP_EVENT_KIND } from '../model/group-kinds.ts';
import { groupMessagesKey } from './message-keys.ts';
import { GROUP_ROOM } from './room-kinds.ts';
import { useRelatedEvents } from './use-room-events.ts';

const NONE: readonly TimelineMessage[] = [];

/** The messages that `messages` reply to and `isKnown` doesn't know, which are mostly older than the loaded ones. */
export function useAnsweredMessages(
  relayUrl: RelayUrl,
  groupId: string,
  messages: readonly TimelineMessage[],
  isKnown: (id: string) => boolean,
): readonly TimelineMessage[] {
  const ids = unseenKeys(messages, { has: isKnown }, replyParentIdOf).filter(isHex64);
  const events = useRelatedEvents({
    relayUrl,
    groupId,
    messagesKey: groupMessagesKey(relayUrl, groupId),
    ids,
    filtersFor: (missing) => [
      { kinds: GROUP_ROOM.messages, '#h': [groupId], ids: missing },
      { kinds: [DELETE_GROUP_EVENT_KIND], '#e': missing, '#h': [groupId] },
      { kinds: [DELETION_KIND], '#e': missing },
    ],
  });
  const isAdmin = useGroupAdmins(relayUrl, groupId);
  const wanted = new Set<string>(ids);
  const found = wanted.size > 0 ? events.filter(({ id }) => wanted.has(id)) : NONE;
  if (found.length === 0) return NONE;
  const isDeleted = findDeletions(events, isAdmin);
  return found.filter((message) => !isDeleted(message));
}
