import { useContext } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useHiddenMessages } from '../../list/hidden/use-hidden-messages.tsx';
import type { ChatMessageProps, MessageAction } from '../types.ts';
import { MessageExtraActionsContext } from './extra-actions.ts';
import { listMessageActions, type ActionSurroundings } from './message-actions.ts';

/** What the message itself does for its menus. */
export type MessageTools = Pick<ActionSurroundings, 'isTouch' | 'isSelecting' | 'startSelectText' | 'askToDelete'>;

/** Read only where a menu is open or a bar is shown: rows don't pay for it. */
export function useMessageActions(props: ChatMessageProps, tools: MessageTools): readonly MessageAction[] {
  const { user } = useContext(CurrentUserContext);
  const { canHide, hide } = useHiddenMessages();
  const extraActionsOf = useContext(MessageExtraActionsContext);
  return listMessageActions(props, {
    ...tools,
    isOwn: props.event.pubkey === user?.pubkey,
    extraActions: extraActionsOf(props.event),
    hide: canHide ? hide : undefined,
  });
}
