import { useContext } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { VELK_FORUM_REPLY_KIND } from '#src/core/nostr/velk-kinds.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import { useDeleteOwnGroupMessage, useEditVelkMessage } from '../messages/edit-messages.ts';
import { velkMessagesKey } from '../messages/message-keys.ts';
import { velkRoom } from '../messages/room-kinds.ts';
import type { VelkMessages } from '../messages/types.ts';
import { useGroupReactions } from '../messages/use-group-reactions.ts';
import { useScopeZaps } from '../messages/use-scope-zaps.ts';
import { useRetryInGroup, useSendToGroup } from '../messages/use-send-to-group.ts';
import { isVelkMessageKind } from './rows/row-kinds.ts';
import { asThreadMessages, threadReplyTags } from './thread-messages.ts';
import type { NamedThread } from './use-named-thread.ts';

const NOT_DELETED = messageDescriptor({ id: 'velkChat.notDeleted', defaultMessage: 'The message was not deleted' });

export interface VelkTransportOptions {
  readonly relayUrl: RelayUrl;
  readonly channelId: string;
  readonly isForum: boolean;
  readonly room: VelkMessages;
  readonly canWrite: boolean;
  readonly canModerate: boolean;
  /** The open thread. */
  readonly thread: NamedThread;
  /** Search results. They are shown with reactions, votes and zaps, like other messages. */
  readonly found: readonly TimelineMessage[];
}

/** A workspace channel as the shared timeline needs it. */
export function useVelkTransport(options: VelkTransportOptions): TimelineTransport {
  const { canModerate, canWrite, channelId, found, isForum, relayUrl, room, thread } = options;
  const me = useContext(CurrentUserContext).user?.pubkey;
  const send = useSendToGroup(relayUrl, channelId, room);
  const retry = useRetryInGroup(relayUrl, room);
  const edit = useEditVelkMessage(relayUrl, channelId);
  const deleteOwn = useDeleteOwnGroupMessage(relayUrl, channelId);
  const { deleteEvent } = useGroupModeration(relayUrl, channelId);

  const messages = room.timeline.filter(({ kind }) => isVelkMessageKind(kind));
  const threadRepliesFor = (rootId: string) => asThreadMessages(room.threadRepliesFor(rootId));
  const inThread = thread.rootId ? threadRepliesFor(thread.rootId) : [];
  const shown = [...new Map([...found, ...messages, ...inThread].map((message) => [message.id, message])).values()];
  const ids = shown.map(({ id }) => id);
  const messagesKey = velkMessagesKey(relayUrl, channelId);
  // For the channel as a whole only the newest edits and votes are loaded, so those of old messages are requested with
  // their reactions.
  const otherKinds = velkRoom({ forum: isForum }).changes;
  const { reactionsFor } = useGroupReactions(relayUrl, channelId, ids, { messagesKey, otherKinds });
  const zaps = useScopeZaps(`velk:${relayUrl}:${channelId}`, shown);

  const remove = async (message: TimelineMessage) => {
    try {
      if (message.pubkey === me) await deleteOwn(message);
      else room.mergeEvents([await deleteEvent({ eventId: message.id })]);
    } catch (error) {
      toastFailure(translate(NOT_DELETED), error);
    }
  };
  return {
    messages,
    isLoading: room.isLoading,
    canWrite,
    canModerate,
    loadOlder: room.loadOlder,
    hasMore: room.hasMore,
    isLoadingOlder: room.isLoadingOlder,
    sendStatusFor: (id) => room.status[id],
    retry: (message) => void retry(message),
    discard: room.removeOptimistic,
    deleteMessage: (message) => void remove(message),
    editMessage: edit,
    reactionsFor,
    ...zaps,
    threadRepliesFor,
    threadLoading: (rootId) => rootId === thread.rootId && thread.isLoading && threadRepliesFor(rootId).length === 0,
    sendThreadReply: (parent, content, tags) =>
      send({
        kind: isForum ? VELK_FORUM_REPLY_KIND : CHAT_MESSAGE_KIND,
        content,
        tags: threadReplyTags(channelId, parent, tags),
      }),
  };
}
