import { useState } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { StableResults } from '#src/core/stable-results.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import { replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import { isThreadOnlyMessage } from '#src/chat/timeline/fold/thread-tags.ts';
import type {
  CalendarEntry,
  ChannelCalendar,
  MessageCalendar,
  RsvpStatus,
  TimelineMessage,
  TimelineTransport,
} from '#src/chat/timeline/fold/types.ts';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import { useDeleteOwnGroupMessage, useEditGroupMessage } from '../messages/edit-messages.ts';
import { pollMessage } from '../messages/poll-message.ts';
import { useAnsweredMessages } from '../messages/use-answered-messages.ts';
import { type GroupFocus, useGroupMessages } from '../messages/use-group-messages.ts';
import { useGroupPins } from '../messages/use-group-pins.ts';
import { useGroupReactions } from '../messages/use-group-reactions.ts';
import { useGroupReplyCounts, useSendGroupThreadReply } from '../messages/use-group-replies.ts';
import { useScopeZaps } from '../messages/use-scope-zaps.ts';
import { type GroupMessage, useRetryInGroup, useSendToGroup } from '../messages/use-send-to-group.ts';
import { compareByTime } from '../model/compare-by-time.ts';
import { useGroupPolls } from './use-group-polls.ts';

const DELETE_FAILED = messageDescriptor({
  id: 'groupChat.deleteFailed',
  defaultMessage: "The message wasn't deleted",
});

export interface GroupTransportOptions {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  readonly canWrite: boolean;
  readonly canModerate: boolean;
  readonly calendar: ChannelCalendar | undefined;
  /** The messages in the page's address. */
  readonly focus: GroupFocus;
  /** Search results. They are shown with reactions, replies and so on, like other messages. */
  readonly found: readonly TimelineMessage[];
}

export interface GroupTransport {
  readonly transport: TimelineTransport;
  /**
   * Includes replies in threads, and messages that others reply to. Edited messages are also included under the old ids
   * to which replies refer.
   */
  readonly allMessages: readonly TimelineMessage[];
  readonly currentIdOf: (id: string) => string;
  readonly syncFailed: boolean;
  readonly send: (message: GroupMessage) => Promise<void>;
}

/** A relay group as the shared timeline needs it. */
export function useGroupTransport(options: GroupTransportOptions): GroupTransport {
  const { calendar, canModerate, canWrite, focus, found, groupId, relayUrl } = options;
  const self = useCurrentUser().user?.pubkey;
  const room = useGroupMessages(relayUrl, groupId, focus);
  const { currentIdOf, data, hasMore, isLoading, isLoadingOlder, loadOlder, status } = room;
  const topLevel = withoutThreads(data);
  const messages = withEvents(topLevel, calendar?.events ?? NO_EVENTS);

  const shown = [...new Map([...topLevel, ...found].map((message) => [message.id, message])).values()];
  const ids = shown.map(({ id }) => id);
  const { replyCountFor, threadRepliesFor } = useGroupReplyCounts(relayUrl, groupId, ids);
  const replies = focus.threadRoot ? threadRepliesFor(currentIdOf(focus.threadRoot)) : NO_MESSAGES;
  const { reactionsFor } = useGroupReactions(relayUrl, groupId, [...ids, ...replies.map(({ id }) => id)]);
  const { onchainClaims, zapsFor } = useScopeZaps(`nip29:${relayUrl}:${groupId}`, [...shown, ...replies]);
  const pollFor = useGroupPolls(relayUrl, groupId, shown);
  const listed = new Set(data.map(({ id }) => id));
  const answered = useAnsweredMessages(relayUrl, groupId, shown, (id) => listed.has(currentIdOf(id)));
  const calendarFor = useMessageCalendar(calendar);
  const { pin, pinnedRefs, unpin } = useGroupPins(relayUrl, groupId);
  const pinOf = (id: string) => pinnedRefs.find((ref) => ref === id || currentIdOf(ref) === id);

  const { emojis } = useCustomEmojis();
  const send = useSendToGroup(relayUrl, groupId, room);
  const retry = useRetryInGroup(relayUrl, room);
  const editMessage = useEditGroupMessage(relayUrl, groupId);
  const sendThreadReply = useSendGroupThreadReply(relayUrl, groupId, send);
  const deleteOwn = useDeleteOwnGroupMessage(relayUrl, groupId);
  const { deleteEvent } = useGroupModeration(relayUrl, groupId);
  const remove = async (message: TimelineMessage) => {
    const entry = calendar?.events.find(({ event }) => event.id === message.id);
    try {
      if (entry) await calendar?.remove(entry);
      else await (message.pubkey === self ? deleteOwn(message) : deleteEvent({ eventId: message.id }));
      // The pin of a deleted message would show nothing.
      const ref = pinOf(message.id);
      if (ref && canModerate) await unpin(ref);
    } catch (error) {
      toastFailure(translate(DELETE_FAILED), error);
    }
  };

  return {
    transport: {
      messages,
      isLoading,
      canWrite,
      canModerate,
      loadOlder,
      hasMore,
      isLoadingOlder,
      sendStatusFor: (id) => status[id],
      retry: (message) => void retry(message),
      discard: room.removeOptimistic,
      deleteMessage: (message) => void remove(message),
      editMessage,
      replyCountFor,
      threadRepliesFor,
      sendThreadReply,
      reactionsFor,
      zapsFor,
      onchainClaims,
      pollFor,
      calendarFor,
      isPinned: (id) => pinOf(id) !== undefined,
      ...(canModerate && {
        togglePin({ id }) {
          const ref = pinOf(id);
          return ref ? unpin(ref) : pin(id);
        },
      }),
      sendPoll: (poll) => send(pollMessage(poll, { relayUrl, groupId, me: self ?? '', emojis })),
    },
    allMessages: withFormerIds(answered.length > 0 ? [...answered, ...data] : data, currentIdOf),
    currentIdOf,
    syncFailed: room.syncFailed,
    send,
  };
}

const NO_MESSAGES: readonly TimelineMessage[] = [];
const NO_EVENTS: readonly CalendarEntry[] = [];

/** Returns the same array when there are no threads. */
function withoutThreads(messages: readonly TimelineMessage[]): readonly TimelineMessage[] {
  return messages.some(isThreadOnlyMessage) ? messages.filter((message) => !isThreadOnlyMessage(message)) : messages;
}

function withEvents(
  messages: readonly TimelineMessage[],
  events: readonly CalendarEntry[],
): readonly TimelineMessage[] {
  if (events.length === 0) return messages;
  return [...messages, ...events.map(({ event }) => event)].toSorted(compareByTime);
}

/** Replies refer to the id that a message had then. If it was edited since, a copy with the old id is added. */
function withFormerIds(
  messages: readonly TimelineMessage[],
  currentIdOf: (id: string) => string,
): readonly TimelineMessage[] {
  const former = new Map<string, string>();
  for (const message of messages) {
    const answered = replyParentIdOf(message);
    const current = answered && currentIdOf(answered);
    if (current && answered !== current) former.set(answered, current);
  }
  if (former.size === 0) return messages;
  const byId = new Map(messages.map((message) => [message.id, message]));
  const aliases = [...former].flatMap(([id, current]) => {
    const message = byId.get(current);
    return message ? [{ ...message, id }] : [];
  });
  return [...messages, ...aliases];
}

interface CalendarSource extends Pick<MessageCalendar, 'canRsvp' | 'event' | 'isSettingRsvp' | 'tally'> {}

function useMessageCalendar(calendar: ChannelCalendar | undefined): (id: string) => MessageCalendar | undefined {
  const setRsvp = useSteady((entry: CalendarEntry, status: RsvpStatus) => calendar?.setRsvp(entry, status));
  const [known] = useState(
    () =>
      new StableResults<CalendarSource, MessageCalendar>((_, source) => ({
        ...source,
        setRsvp: (status) => setRsvp(source.event, status),
      })),
  );
  const entries = new Map(calendar?.events.map((entry) => [entry.event.id, entry]));
  return (id) => {
    const event = entries.get(id);
    if (!calendar || !event) return undefined;
    const { canRsvp, isSettingRsvp, rsvpsFor } = calendar;
    return known.get(id, { event, tally: rsvpsFor(event), canRsvp, isSettingRsvp });
  };
}
