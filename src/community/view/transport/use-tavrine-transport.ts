import { useContext, useMemo, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { lazyModule } from '#src/core/waves.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import type { DrawnEntry } from '#src/chat/timeline/entries/types.ts';
import type { ChatRowSet } from '#src/community/sync/rows/types.ts';
import { editionsOf } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { mentionsEveryone } from '#src/community/protocol/rules/everyone-mentions.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { usePendingSendStates } from '#src/community/sync/outbox/use-pending-send-states.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import { sendRateLimitNotice } from '#src/community/sync/send/send-rate-limit.ts';
import { useChannelSendRetry } from '#src/community/sync/send/use-channel-send-retry.ts';
import { sendFromComposer, useSendChannelMessage } from '#src/community/sync/send/use-send-channel-message.ts';
import { timerEntryOf } from '../disappearing/timer-entry.tsx';
import type { ChannelSpan } from '../reading/channel-pager.ts';
import { type ChannelView, useChannel } from '../use-channel.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';
import {
  messagesWithin,
  rotationDividers,
  splitThreads,
  withCalendarEvents,
  withoutOldEditions,
} from './channel-list.ts';
import { DisplayEvents } from './display-events.ts';
import { StableResults } from '#src/core/stable-results.ts';
import type { ChannelFocus } from '../reading/use-channel-rows.ts';
import type { ChannelCalendarSource } from './channel-calendar.ts';
import { useMessageCalendar } from './use-message-calendar.ts';
import { type SendInChannel, useMessageDetails } from './use-message-details.ts';

export interface ChannelTransport {
  readonly transport: TimelineTransport;
  /** The part of the channel that is shown. */
  readonly span: ChannelSpan | undefined;
  readonly reactionsFor: NonNullable<TimelineTransport['reactionsFor']>;
  /** Includes messages in threads. */
  readonly allMessages: readonly TimelineMessage[];
  /** For `channelCalendarOf`, where the calendar is shown. */
  readonly calendarSource: ChannelCalendarSource;
  readonly timerEntries: readonly DrawnEntry[];
  readonly openedById: ReadonlyMap<string, ChannelRow>;
  /** People whose messages never count as spam. */
  readonly trustedAuthors: ReadonlySet<string>;
}

const loadChannelWrites = lazyModule('page', () => import('#src/community/sync/send/channel-writes.ts'));

const NO_REPLIES: readonly TimelineMessage[] = [];

/** Provides an encrypted channel to the shared timeline, its threads and its calendar. */
export function useTavrineTransport(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  canWrite: boolean,
  canModerate: boolean,
  shownId?: ChannelId,
  focus?: ChannelFocus,
): ChannelTransport {
  const channelIdHex = shownId ?? channel?.idHex;
  const viewer = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useContext(MuteListContext);
  const { emojis } = useCustomEmojis();
  const foldSimilarMessages = useSetting('foldSimilarMessages');
  const rules = useCommunityMessageRules(community, false);
  const view = useChannel(community, channel, channelIdHex, focus);
  const sendStates = usePendingSendStates(channelIdHex);
  const { deleteMessage, deleteMessageWithResult, discard, retry } = useChannelSendRetry(community, channel);
  const sendMessage = useSendChannelMessage(community, channel);
  const send = useMemo(
    (): SendInChannel => async (write) => {
      const input = write(await loadChannelWrites());
      if (input) await sendMessage(input);
    },
    [sendMessage],
  );
  const { folded, loadNewer, loadOlder, returnToPresent, span } = view;
  const { allMessages, byId, events, messages, openedById, replies } = useShownMessages(view, mutedPubkeys);

  const [replyLists] = useState(() => new StableResults((_, replies: readonly TimelineMessage[]) => replies));
  const details = useMessageDetails(folded, byId, viewer, mutedPubkeys, channelIdHex, send);
  const calendarSource = {
    events,
    rsvps: folded.rsvps,
    viewer,
    canModerate: canModerate && canWrite,
    canWrite,
    send,
    deleteMessage: deleteMessageWithResult,
  };
  const calendarFor = useMessageCalendar(calendarSource);

  const transport: TimelineTransport = {
    messages,
    isLoading: view.isLoading,
    canWrite,
    canModerate,
    canMentionEveryone: viewer !== undefined && rules.canMentionEveryone(viewer),
    mentionRoles: viewer ? rules.mentionRolesFor(viewer) : [],
    mentionsEveryone: ({ content, pubkey }) => mentionsEveryone(content) && rules.canMentionEveryone(pubkey as Pubkey),
    isRumor: true,
    rotationDividerIds: unlessEmpty(rotationDividers(messages, openedById, folded)),
    ...foldedAway(folded, foldSimilarMessages),
    loadOlder,
    hasMore: view.hasMore,
    isLoadingOlder: view.isLoadingOlder,
    hasNewer: view.hasNewer,
    loadNewer,
    isLoadingNewer: view.isLoadingNewer,
    gapEndSecs: view.gapEndSecs,
    returnToPresent,
    noteFollowing: view.noteFollowing,
    sendStatusFor: (id) => sendStates.get(id as EventId),
    retry: ({ id }) => void retry(id as EventId),
    discard: (id) => discard(id as EventId),
    deleteMessage(message) {
      // If only the latest version of an event were deleted, the previous one would reappear.
      const editions = new Set([message, ...editionsOf(message, events)].map(({ id }) => id as EventId));
      for (const id of editions) deleteMessage(id);
    },
    editMessage: async (message, text) => send((writes) => writes.editOf(message, text, emojis)),
    replyCountFor: (id) => replies.get(id)?.length ?? 0,
    ...details,
    calendarFor,
    sendZap: async (message, payment) => send((writes) => writes.zapOf(message, payment)),
    sendOnchainZap: async (message, payment) => send((writes) => writes.onchainZapOf(message, payment)),
    mayCommentZap: () => !viewer || !channelIdHex || !rules.holdsPost(viewer, channelIdHex),
    sendPoll: async (poll) => send((writes) => writes.pollOf(poll, emojis)),
    threadLoading: (rootId) =>
      (rootId === focus?.threadRoot && view.isTargetAwaited) ||
      ((rootId === focus?.threadRoot || focus?.shownElsewhere?.includes(rootId as EventId) === true) &&
        view.isThreadLoading &&
        !replies.has(rootId)),
    threadRepliesFor: (rootId) => replyLists.get(rootId, replies.get(rootId) ?? NO_REPLIES),
    sendThreadReply: async (parent, content, tags) =>
      sendFromComposer(
        sendMessage,
        (await loadChannelWrites()).threadReplyTo(parent, content, tags, replies.get(parent.id)),
      ),
    canSend: () => (community && sendRateLimitNotice(community.idHex)) ?? undefined,
  };
  return {
    transport,
    span,
    reactionsFor: details.reactionsFor,
    allMessages,
    calendarSource,
    timerEntries: folded.timerNotices.map(timerEntryOf),
    openedById,
    trustedAuthors: folded.trusted,
  };
}

/** A hook of its own, so that its results stay the same until a message changes, however often the screen renders. */
function useShownMessages(
  { folded, raw, span }: Pick<ChannelView, 'folded' | 'raw' | 'span'>,
  mutedPubkeys: ReadonlySet<string>,
) {
  const [displayEvents] = useState(() => new DisplayEvents());
  const [eventLists] = useState(() => new StableResults((_, list: readonly TimelineMessage[]) => list));
  const allMessages = displayEvents.of(withCalendarEvents(folded.messages, folded.calendarEvents));
  const byId = new Map(allMessages.map((message) => [message.id, message]));
  const openedById = new Map<string, ChannelRow>(raw.map((row) => [row.rumorId, row]));
  const { replies, topLevel } = splitThreads(allMessages, mutedPubkeys);
  const events = eventLists.get(
    '',
    folded.calendarEvents.flatMap(({ rumorId }) => byId.get(rumorId) ?? []),
  );
  const messages = withoutOldEditions(messagesWithin(topLevel, span), events);
  return { allMessages, byId, events, messages, openedById, replies };
}

/** Users can expand everything except for what the community itself holds back. */
function foldedAway(
  { doubtful, paused, quarantined, ruled }: Pick<ChatRowSet, 'doubtful' | 'paused' | 'quarantined' | 'ruled'>,
  foldsSimilar: boolean,
): Pick<TimelineTransport, 'doubtfulIds' | 'pausedIds' | 'quarantinedIds' | 'ruledIds'> {
  return {
    quarantinedIds: unlessEmpty(foldsSimilar ? quarantined : new Set([...paused, ...ruled])),
    pausedIds: unlessEmpty(paused),
    ruledIds: unlessEmpty(ruled),
    doubtfulIds: unlessEmpty(doubtful),
  };
}

const unlessEmpty = (ids: ReadonlySet<string>): ReadonlySet<string> | undefined => (ids.size > 0 ? ids : undefined);
