import { useContext, useState } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type { ChatWriting } from '../composer/types.ts';
import type { ReplyTarget, TimelineMessage, TimelineTransport } from '../timeline/fold/types.ts';
import { useChatEditing } from '../timeline/message/edit/use-chat-editing.ts';
import type { ChatMessageProps } from '../timeline/message/types.ts';

export interface MessagePropsOptions {
  readonly transport: TimelineTransport;
  /** Those that the person can go on editing from the composer, oldest first. */
  readonly messages: readonly TimelineMessage[];
  /** Finds what is being answered, also outside of `messages`. */
  readonly findMessage: (id: string) => TimelineMessage | undefined;
  readonly canWrite: boolean;
  readonly canReply: boolean;
  /** What the composer answers at first. */
  readonly initialReply?: ReplyTarget | undefined;
  readonly permalink: AppRoute | undefined;
}

/** All that the messages of a conversation or a thread are drawn with, whoever hosts it, and what its composer answers. */
export function useMessageProps(options: MessagePropsOptions) {
  const { transport, messages, findMessage, canWrite, canReply, permalink } = options;
  const { user } = useContext(CurrentUserContext);
  const editing = useChatEditing({
    edit: (message, text) => transport.editMessage?.(message, text),
    messages,
    self: user?.pubkey,
    isPending: (id) => transport.sendStatusFor?.(id) !== undefined,
  });
  const [replyTarget, setReplyTarget] = useState(options.initialReply);
  const answered = replyTarget && findMessage(replyTarget.id);
  const submitEdit = (message: TimelineMessage, text: string) => void editing.handleEditSubmit(message, text);
  const canEdit = canWrite && transport.editMessage !== undefined;

  const messageProps = (event: TimelineMessage): ChatMessageProps => {
    const { id } = event;
    const isEditing = editing.editingId === id;
    const sendStatus = transport.sendStatusFor?.(id);
    const isFailed = sendStatus === 'failed';
    return {
      event,
      rumor: transport.isRumor ? event : undefined,
      canWrite,
      canModerate: transport.canModerate,
      permalink,
      everyoneMention: transport.mentionsEveryone?.(event),
      reactions: transport.reactionsFor?.(id),
      poll: transport.pollFor?.(id),
      isPinned: transport.isPinned?.(id),
      sendStatus,
      onReply: canReply ? setReplyTarget : undefined,
      onDelete: transport.deleteMessage,
      onTogglePin: transport.togglePin,
      onRetry: isFailed ? transport.retry : undefined,
      onDiscard: isFailed ? transport.discard : undefined,
      isEditing,
      editText: isEditing ? editing.editText : undefined,
      onEdit: canEdit ? editing.startEditing : undefined,
      onEditSubmit: submitEdit,
      onEditCancel: editing.cancelEditing,
    };
  };
  const replyTo: ChatWriting['replyTo'] = replyTarget && { ...replyTarget, content: answered?.content ?? '' };
  return {
    messageProps,
    /** Missing while it isn't loaded, or gone. */
    answered,
    replyTo,
    replyTarget,
    setReplyTarget,
    onEditLast: canEdit ? editing.editLast : undefined,
  };
}
