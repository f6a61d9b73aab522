import { MessageCircleDashed } from 'lucide-react';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { parseChannelId, type EventId } from '#src/core/contracts/ids.ts';
import { channelSyncTopic } from '#src/core/names/wire-scopes.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import type { TavrineRoute } from '#src/shell/routes/route-path.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { EmptyState } from '#src/shell/ui/empty-state.tsx';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/seldom-part.tsx';
import { mergeTimelineEntries } from '#src/chat/timeline/fold/merge-timeline-entries.ts';
import { replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { ReplyTarget, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { MessageTimeline } from '#src/chat/timeline/list/message-timeline.tsx';
import { tombstoneRoot } from '#src/chat/timeline/list/threads/tombstone.ts';
import { useChatEditing } from '#src/chat/timeline/message/edit/use-chat-editing.ts';
import { ComposerAnchorProvider } from '#src/chat/timeline/message/menu/composer-anchor.ts';
import { useThreadPanel } from '#src/chat/timeline/panels/thread/use-thread-panel.ts';
import { TypingIndicator } from '#src/chat/timeline/panels/typing-indicator.tsx';
import { useTimelineControls } from '#src/chat/timeline/panels/use-timeline-controls.ts';
import { usePendingGuestbookJoin } from '#src/community/admin/guestbook/use-pending-guestbook-join.ts';
import { channelHasOnlyUnopenedWraps } from '#src/community/sync/history/sync-channel-round.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { useTavrineTransport } from '#src/community/sync/view/transport/use-tavrine-transport.ts';
import { useSyncTopicState } from '#src/community/sync/view/use-sync-topic.ts';
import { useChannelTypers } from '../typing/use-channel-typers.ts';
import { useChannelTypingSender } from '../typing/use-channel-typing-sender.ts';
import { CommunityMediaPolicyProvider } from '../state/community-media-policy.tsx';
import { ChannelComposer, ComposerPlace } from './channel-composer.tsx';
import { ChannelMessage } from './channel-message.tsx';
import { ChannelThread } from './channel-thread.tsx';
import { postingNoticeKind } from './posting-notice-kind.ts';
import { useReadMarks } from './use-read-marks.ts';

const DisappearingTimerNotice = lazyPart(async () => (await import('./timer-notice.tsx')).DisappearingTimerNotice);
const PendingJoinNotice = lazyPart(async () => (await import('./pending-join-notice.tsx')).PendingJoinNotice);
const PostingNotice = lazyPart(async () => (await import('./posting-notice.tsx')).PostingNotice);

const MESSAGES = messageDescriptorMap({
  empty: {
    id: 'tavrinePage.timeline.empty',
    defaultMessage: 'No messages yet. Only members can read this channel.',
  },
  undecryptable: {
    id: 'tavrinePage.timeline.undecryptable',
    defaultMessage:
      "There are messages here, but they can't be decrypted with the keys this device holds yet. They should become readable once the next key update from the community reaches you.",
  },
});

const ASKED_AFTER_MS = 2_000;
const NO_REPLIES: readonly TimelineMessage[] = [];

export interface ChannelViewProps {
  readonly route: TavrineRoute;
  /** Above the conversation; a thread has its own. */
  readonly header: ReactNode;
}

/** The conversation of the current channel, and the thread that is open in it. */
export function ChannelView({ header, route }: ChannelViewProps) {
  const { formatMessage } = useAppIntl();
  const page = useCommunityPage();
  const { can, channel, community, communityId, me } = page;
  const focus = { messageId: route.messageId as EventId, threadRoot: route.threadRoot as EventId };
  // What the device has of the channel shows before the community's entries have been read.
  const channelId = channel?.idHex ?? parseChannelId(route.channelId);
  const { allMessages, span, timerEntries, transport, trustedAuthors } = useTavrineTransport(
    community,
    channel,
    can.write,
    can.manageMessagesHere,
    channelId,
    focus,
  );
  const { messages } = transport;
  const entries = mergeTimelineEntries(
    messages,
    [],
    timerEntries.filter(({ createdAt }) => span?.to === undefined || (createdAt >= span.from && createdAt <= span.to)),
  );
  // A device that has nothing of the channel yet has nothing to draw before its relays are asked.
  const isEmptyHere = !transport.isLoading && messages.length === 0;
  useEffect(() => {
    if (isEmptyHere) markBootSettled();
  }, [isEmptyHere]);
  const { status } = useSyncTopicState(channelId && channelSyncTopic(channelId));
  // Its relays are asked a moment after the channel has opened: until then nobody knows that it is empty.
  const isNotAsked = useDelayedFlag(status === 'idle', ASKED_AFTER_MS);
  const newDividerId = useReadMarks({
    id: channelId,
    entries,
    hasOlder: transport.hasMore === true,
    hasNewer: transport.hasNewer === true,
    isSyncing: status === 'idle' || status === 'pending',
  });

  const { hasMore, isLoading, loadOlder } = transport;
  const { activeId, clearMessageFocus, jumpToMessage, timelineRef, toggleActive } = useTimelineControls({
    messages,
    isLoading,
    hasMore,
    loadOlder,
    resetKey: channelId,
  });
  const editing = useChatEditing({
    edit: (message, text) => transport.editMessage?.(message, text),
    messages,
    self: me,
    isPending: (id) => transport.sendStatusFor?.(id) !== undefined,
  });
  const composer = useRef<HTMLElement>(null);
  const known = new Map(allMessages.map((message) => [message.id, message]));
  const [replyTarget, setReplyTarget] = useState<ReplyTarget>();
  const answered = (replyTarget && known.get(replyTarget.id)?.content) ?? '';
  const notice = postingNoticeKind(page);
  const { state: pendingJoin } = usePendingGuestbookJoin(community);
  const typers = useChannelTypers(community, channel, allMessages);
  const signalTyping = useChannelTypingSender(community, channel, allMessages);

  const permalink: TavrineRoute = { kind: 'tavrine', communityId, channelId };
  const thread = useThreadPanel({
    room: permalink,
    messages: withThreadRoot(allMessages, isLoading ? undefined : route.threadRoot),
    canWrite: transport.canWrite,
  });
  const submitEdit = (message: TimelineMessage, text: string) => void editing.handleEditSubmit(message, text);
  const renderMessage = (message: TimelineMessage, continuation: boolean) => {
    const { id } = message;
    const replyToId = replyParentIdOf(message);
    const isEditing = editing.editingId === id;
    return (
      <ChannelMessage
        event={message}
        continuation={continuation}
        canWrite={transport.canWrite}
        canModerate={transport.canModerate}
        permalink={permalink}
        everyoneMention={transport.mentionsEveryone?.(message)}
        reactions={transport.reactionsFor?.(id)}
        poll={transport.pollFor?.(id)}
        replies={transport.threadRepliesFor?.(id) ?? NO_REPLIES}
        sendStatus={transport.sendStatusFor?.(id)}
        replyToId={replyToId}
        replyParent={replyToId ? known.get(replyToId) : undefined}
        active={activeId === id}
        onToggleActive={toggleActive}
        onJumpToReply={jumpToMessage}
        onOpenThread={thread.onOpenThread}
        onReply={transport.canWrite && !notice ? setReplyTarget : undefined}
        onDelete={transport.deleteMessage}
        onRetry={transport.retry}
        onDiscard={transport.discard}
        isEditing={isEditing}
        editText={isEditing ? editing.editText : undefined}
        onEdit={transport.canWrite ? editing.startEditing : undefined}
        onEditSubmit={submitEdit}
        onEditCancel={editing.cancelEditing}
      />
    );
  };

  return (
    <CommunityMediaPolicyProvider community={community} trusted={trustedAuthors}>
      <div className="relative flex min-h-0 flex-1 overflow-clip">
        <div className={cn('flex min-w-0 flex-1 flex-col', thread.chatColumnClass)}>
          {header}
          <ComposerAnchorProvider value={composer}>
            <MessageTimeline
              key={channelId}
              transport={transport}
              entries={entries}
              newDividerId={newDividerId}
              handleRef={timelineRef}
              syncing={!channel || status === 'pending' || (status === 'idle' && !isNotAsked)}
              syncFailed={status === 'error'}
              renderMessage={renderMessage}
              renderEntry={(entry) =>
                entry.type === 'dm-timer' && (
                  <SeldomPart place={<p className="h-8" />}>
                    <DisappearingTimerNotice author={entry.author} seconds={entry.seconds} self={me} />
                  </SeldomPart>
                )
              }
              emptyState={
                <EmptyState icon={<MessageCircleDashed />}>
                  {formatMessage(
                    channelId && channelHasOnlyUnopenedWraps(channelId) ? MESSAGES.undecryptable : MESSAGES.empty,
                  )}
                </EmptyState>
              }
            />
            <TypingIndicator pubkeys={typers} />
            {!notice && pendingJoin && (
              <SeldomPart>
                <PendingJoinNotice />
              </SeldomPart>
            )}
            {notice ? (
              <SeldomPart place={<ComposerPlace />}>
                <PostingNotice kind={notice} />
              </SeldomPart>
            ) : (
              channel && (
                <ChannelComposer
                  channel={channel}
                  replyTo={replyTarget && { ...replyTarget, content: answered }}
                  onCancelReply={() => setReplyTarget(undefined)}
                  onJumpToReply={jumpToMessage}
                  canSend={transport.canSend}
                  canMentionEveryone={transport.canMentionEveryone}
                  mentionRoles={transport.mentionRoles}
                  onTyping={signalTyping}
                  onEditLast={transport.canWrite ? editing.editLast : undefined}
                  // Whoever answers from far above wants to see the answer.
                  onSend={() => timelineRef.current?.pinToBottom()}
                  onSent={clearMessageFocus}
                />
              )
            )}
          </ComposerAnchorProvider>
        </div>
        <ChannelThread
          thread={thread}
          room={permalink}
          transport={transport}
          canWrite={transport.canWrite && !notice}
        />
      </div>
    </CommunityMediaPolicyProvider>
  );
}

/** A thread can be older than everything that is loaded. */
const withThreadRoot = (messages: readonly TimelineMessage[], rootId: string | undefined) =>
  !rootId || messages.some(({ id }) => id === rootId) ? messages : [...messages, tombstoneRoot(rootId)];
