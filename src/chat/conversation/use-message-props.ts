import { useState } from 'react';
import { StableResults } from '#src/core/stable-results.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { replyParentIdOf } from '../timeline/fold/message-references.ts';
import type { ReplyTarget, TimelineMessage, TimelineTransport } from '../timeline/fold/types.ts';
import { useIsShown } from '../timeline/list/hidden/use-messages-to-show.ts';
import type { useChatEditing } from '../timeline/message/edit/use-chat-editing.ts';
import type { useTimelineControls } from '../timeline/panels/use-timeline-controls.ts';
import type { ConversationMessageProps } from './conversation-message.tsx';
import type { MessageExtras } from './types.ts';
import { useSteady } from './use-steady.ts';

const loadForward = lazyModule('page', () => import('./forward-message.ts'));

export interface MessagePropsOptions {
  readonly transport: TimelineTransport;
  /** By id. Includes messages that are replied to but not listed. */
  readonly known: ReadonlyMap<string, TimelineMessage>;
  readonly room: AppRoute | undefined;
  readonly permalink: AppRoute | undefined;
  readonly messageExtras: ((message: TimelineMessage) => MessageExtras) | undefined;
  readonly controls: Pick<ReturnType<typeof useTimelineControls>, 'activeId' | 'jumpToMessage' | 'toggleActive'>;
  readonly editing: ReturnType<typeof useChatEditing>;
  /** Undefined while the user can't write. */
  readonly answer: ((target: ReplyTarget) => void) | undefined;
  readonly onOpenThread: ((message: TimelineMessage) => void) | undefined;
  readonly onZap: ((message: TimelineMessage) => void) | undefined;
}

/**
 * Determines the props of every message in a conversation. Callbacks keep their identity although the transport changes
 * with every new message, so that existing rows don't render again.
 */
export function useMessageProps(options: MessagePropsOptions): (message: TimelineMessage) => ConversationMessageProps {
  const { answer, controls, editing, known, messageExtras, permalink, room, transport } = options;
  const { canWrite, togglePin } = transport;
  const onDelete = useSteady(transport.deleteMessage);
  const onRetry = useSteady(transport.retry);
  const onDiscard = useSteady(transport.discard);
  const onTogglePin = useSteady(togglePin && ((message: TimelineMessage) => void togglePin(message)));
  const onOpenThread = useSteady(options.onOpenThread);
  const navigate = useNavigate();
  const onForward = useSteady(
    room &&
      ((message: TimelineMessage) =>
        void loadForward().then(({ forwardMessage }) => forwardMessage(message, room, navigate))),
  );
  const isShown = useIsShown();
  const [replyLists] = useState(() => new StableResults((_, replies: readonly TimelineMessage[]) => replies));
  /** Counts only visible replies, so that the number matches what the thread shows. */
  const isCounted = (reply: TimelineMessage) => isShown(reply) && !transport.doubtfulIds?.has(reply.id);
  const repliesTo = (id: string) => {
    const replies = transport.threadRepliesFor?.(id);
    return replies?.every(isCounted) === false ? replyLists.get(id, replies.filter(isCounted)) : replies;
  };
  const onEditSubmit = (message: TimelineMessage, text: string) => void editing.handleEditSubmit(message, text);
  return (event) => {
    const { id } = event;
    const replyToId = replyParentIdOf(event);
    const isEditing = editing.editingId === id;
    const replies = repliesTo(id);
    const { canPin = true, isFixed = false, ...extras } = messageExtras?.(event) ?? {};
    return {
      ...extras,
      event,
      rumor: transport.isRumor ? event : undefined,
      canWrite,
      noReactions: transport.noReactions,
      canModerate: transport.canModerate,
      permalink: extras.permalink ?? permalink,
      everyoneMention: transport.mentionsEveryone?.(event),
      reactions: transport.reactionsFor?.(id),
      zaps: transport.zapsFor?.(id),
      poll: transport.pollFor?.(id),
      calendar: transport.calendarFor?.(id),
      replies,
      sendStatus: transport.sendStatusFor?.(id),
      isPinned: transport.isPinned?.(id),
      replyToId,
      replyParent: replyToId ? known.get(replyToId) : undefined,
      active: controls.activeId === id,
      onToggleActive: controls.toggleActive,
      onJumpToReply: controls.jumpToMessage,
      onOpenThread: transport.threadRefusal && !replies?.length ? undefined : onOpenThread,
      onForward,
      onZap: options.onZap,
      onReply: canWrite ? answer : undefined,
      onDelete: isFixed ? undefined : onDelete,
      onRetry,
      onDiscard,
      onTogglePin: canPin ? onTogglePin : undefined,
      isEditing,
      editText: isEditing ? editing.editText : undefined,
      onEdit: canWrite && !isFixed && transport.editMessage ? editing.startEditing : undefined,
      onEditSubmit,
      onEditCancel: editing.cancelEditing,
    };
  };
}
