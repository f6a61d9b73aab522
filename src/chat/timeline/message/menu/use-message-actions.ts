import { useContext } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useOpenProfile } from '#src/shell/routes/use-open-profile.ts';
import { useHiddenMessages } from '../../list/hidden/use-hidden-messages.tsx';
import { useUserModeration, type UserModeration } from '../../panels/moderation/use-user-moderation.tsx';
import type { ChatMessageProps, MessageAction } from '../types.ts';
import { MessageExtraActionsContext } from './extra-actions.ts';
import { listMessageActions, type ActionSurroundings } from './message-actions.ts';

/** What the message itself does for its menus. */
export type MessageTools = Pick<ActionSurroundings, 'isTouch' | 'isSelecting' | 'startSelectText' | 'askToDelete'>;

export interface MessageMenuContent extends Pick<UserModeration, 'dialogs'> {
  readonly actions: readonly MessageAction[];
}

/** Read only where a menu is open or a bar is shown: rows don't pay for it. */
export function useMessageActions(props: ChatMessageProps, tools: MessageTools): MessageMenuContent {
  const { user } = useContext(CurrentUserContext);
  const { canHide, hide } = useHiddenMessages();
  const extraActionsOf = useContext(MessageExtraActionsContext);
  const author = useUserModeration(props.identityOverride ? undefined : props.event.pubkey);
  const openProfile = useOpenProfile();
  const actions = listMessageActions(props, {
    openProfile,
    ...tools,
    isOwn: props.event.pubkey === user?.pubkey,
    extraActions: extraActionsOf(props.event),
    hide: canHide ? hide : undefined,
    authorActions: author.actions,
  });
  return { actions, dialogs: author.dialogs };
}
