import { useRef } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { replyParentIdOf } from '../timeline/fold/message-references.ts';
import type { TimelineMessage } from '../timeline/fold/types.ts';
import { MessageTimeline } from '../timeline/list/message-timeline.tsx';
import { tombstoneRoot } from '../timeline/list/threads/tombstone.ts';
import { ComposerAnchorProvider } from '../timeline/message/menu/composer-anchor.ts';
import { useThreadPanel } from '../timeline/panels/thread/use-thread-panel.ts';
import { TypingIndicator } from '../timeline/panels/typing-indicator.tsx';
import { useTimelineControls } from '../timeline/panels/use-timeline-controls.ts';
import { ConversationComposer } from './conversation-composer.tsx';
import { ConversationMessage } from './conversation-message.tsx';
import { ConversationThread } from './conversation-thread.tsx';
import type { ConversationProps, ConversationWriting } from './types.ts';
import { useMessageProps } from './use-message-props.ts';

const NO_REPLIES: readonly TimelineMessage[] = [];
const NOBODY: readonly string[] = [];

/** Any chat: what was said, a composer below it, and the thread that is open beside it. */
export function Conversation(props: ConversationProps) {
  const { id, room, threads, transport, writing } = props;
  const { canWrite, hasMore, isLoading, loadOlder, messages } = transport;
  const allMessages = props.allMessages ?? messages;
  const canReply = canWrite && !props.insteadOfComposer;

  const { activeId, clearMessageFocus, jumpToMessage, timelineRef, toggleActive } = useTimelineControls({
    messages,
    isLoading,
    hasMore,
    loadOlder,
    resetKey: id,
  });
  const known = new Map(allMessages.map((message) => [message.id, message]));
  const { messageProps, replyTo, setReplyTarget, onEditLast } = useMessageProps({
    transport,
    messages,
    findMessage: (messageId) => known.get(messageId),
    canWrite,
    canReply,
    permalink: room,
  });
  const thread = useThreadPanel({
    room: threads && room.kind !== 'dm' ? room : undefined,
    messages: withThreadRoot(allMessages, isLoading ? undefined : threads?.rootId),
    canWrite,
  });
  const composer = useRef<HTMLElement>(null);

  const renderMessage = (message: TimelineMessage, continuation: boolean) => {
    const replyToId = replyParentIdOf(message);
    return (
      <ConversationMessage
        {...messageProps(message)}
        continuation={continuation}
        replies={transport.threadRepliesFor?.(message.id) ?? NO_REPLIES}
        replyToId={replyToId}
        replyParent={replyToId ? known.get(replyToId) : undefined}
        active={activeId === message.id}
        onToggleActive={toggleActive}
        onJumpToReply={jumpToMessage}
        onOpenThread={threads && thread.onOpenThread}
      />
    );
  };
  const { canSend, onSlashAction, onTyping, placeholder, send, ...place } = writing ?? NOWHERE;
  return (
    <div className="relative flex min-h-0 flex-1 overflow-clip">
      <div className={cn('flex min-w-0 flex-1 flex-col', thread.chatColumnClass)}>
        {props.header}
        <ComposerAnchorProvider value={composer}>
          <MessageTimeline
            key={id}
            transport={transport}
            entries={props.entries}
            newDividerId={props.newDividerId}
            handleRef={timelineRef}
            syncing={props.syncing}
            syncFailed={props.syncFailed}
            renderMessage={renderMessage}
            renderEntry={props.renderEntry}
            emptyState={props.emptyState}
          />
          <TypingIndicator pubkeys={props.typers ?? NOBODY} />
          {props.aboveComposer}
          {props.insteadOfComposer ??
            (writing && (
              <ConversationComposer
                {...place}
                sealed={transport.isRumor}
                placeholder={placeholder}
                canMentionEveryone={transport.canMentionEveryone}
                mentionRoles={transport.mentionRoles}
                replyTo={replyTo}
                handlers={{
                  canSend: () => canSend?.() ?? transport.canSend?.(),
                  onCancelReply: () => setReplyTarget(undefined),
                  onEditLast,
                  onJumpToReply: jumpToMessage,
                  onSlashAction,
                  onTyping,
                  sendOverride: async (content, tags) => {
                    // Whoever answers from far above wants to see the answer.
                    timelineRef.current?.pinToBottom();
                    await send(content, tags, replyTo !== undefined);
                    clearMessageFocus();
                  },
                }}
              />
            ))}
        </ComposerAnchorProvider>
      </div>
      {threads && (
        <ConversationThread
          thread={thread}
          room={room}
          transport={transport}
          canWrite={canReply}
          place={place}
          onRead={threads.onRead}
        />
      )}
    </div>
  );
}

const NOWHERE: ConversationWriting = { relayUrl: 'dm', groupId: '', send: async () => {} };

/** A thread can be older than everything that is loaded. */
const withThreadRoot = (messages: readonly TimelineMessage[], rootId: string | undefined) =>
  !rootId || messages.some(({ id }) => id === rootId) ? messages : [...messages, tombstoneRoot(rootId)];
