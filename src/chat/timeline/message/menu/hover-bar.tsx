'use no memo';

import { MessageSquareText, Reply, Zap } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { attachSelectedQuote } from '../../list/quotes/selected-quote.ts';
import type { ChatMessageProps } from '../types.ts';
import { MessageHoverActions } from './message-hover-actions.tsx';
import { useMessageActions, type MessageTools } from './use-message-actions.tsx';

const THREAD = messageDescriptor({ id: 'chatMessage.thread', defaultMessage: 'Thread' });

/** These actions have their own buttons on the bar. */
const ON_THE_BAR = ['reply', 'thread', 'zap'];
const BUTTON = 'h-7 w-7.5';

export interface MessageMenuProps {
  readonly message: ChatMessageProps;
  readonly tools: MessageTools;
}

export function HoverBar({ message, tools }: MessageMenuProps) {
  const { formatMessage } = useAppIntl();
  const { event, canWrite, noReactions, isEditing, reactions, onOpenThread, onReply } = message;
  const { actions, dialogs } = useMessageActions(message, tools);
  const mayAnswer = canWrite && !isEditing;
  const zap = actions.find(({ id }) => id === 'zap');
  return (
    <MessageHoverActions
      reactions={mayAnswer && !noReactions ? reactions : undefined}
      overflowActions={actions.filter(({ id }) => !ON_THE_BAR.includes(id))}
    >
      {zap && (
        <IconButton label={zap.label} className={BUTTON} onClick={() => zap.onSelect()}>
          <Zap aria-hidden className="size-4" />
        </IconButton>
      )}
      {mayAnswer && onOpenThread && (
        <IconButton label={formatMessage(THREAD)} className={BUTTON} onClick={() => onOpenThread(event)}>
          <MessageSquareText aria-hidden className="size-4" />
        </IconButton>
      )}
      {mayAnswer && onReply && (
        <IconButton
          label={formatMessage(COMMON_MESSAGES.reply)}
          className={BUTTON}
          onClick={() => onReply(attachSelectedQuote(event))}
        >
          <Reply aria-hidden className="size-4" />
        </IconButton>
      )}
      {dialogs}
    </MessageHoverActions>
  );
}
