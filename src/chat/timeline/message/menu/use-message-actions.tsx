import { useQueryClient } from '@tanstack/react-query';
import { useContext, useState } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useOpenProfile } from '#src/shell/routes/use-open-profile.ts';
import { AskedPart } from '#src/shell/ui/asked-part.tsx';
import { useHiddenMessages } from '../../list/hidden/use-hidden-messages.tsx';
import { ReportDialog, useUserModeration, type UserModeration } from '../../panels/moderation/use-user-moderation.tsx';
import { messageReportTarget, reportDestinationFor } from '../../panels/report/report.ts';
import { useChatScope } from '../../room/chat-scope.ts';
import type { ChatMessageProps, MessageAction } from '../types.ts';
import { MessageExtraActionsContext } from './extra-actions.ts';
import { listMessageActions, type ActionSurroundings } from './message-actions.ts';
import { RemoveFromDeviceContext } from './remove-from-device.ts';

/** What the message itself does for its menus. */
export type MessageTools = Pick<ActionSurroundings, 'isTouch' | 'isSelecting' | 'startSelectText' | 'askToDelete'>;

export interface MessageMenuContent extends Pick<UserModeration, 'dialogs'> {
  readonly actions: readonly MessageAction[];
}

/** Read only where a menu is open or a bar is shown: rows don't pay for it. */
export function useMessageActions(props: ChatMessageProps, tools: MessageTools): MessageMenuContent {
  const { event, identityOverride, rumor } = props;
  const { user } = useContext(CurrentUserContext);
  const { canHide, hide } = useHiddenMessages();
  const extraActionsOf = useContext(MessageExtraActionsContext);
  const author = useUserModeration(identityOverride ? undefined : event.pubkey, { report: false });
  const openProfile = useOpenProfile();
  const destination = reportDestinationFor(useChatScope());
  const [isReporting, setReporting] = useState(false);
  const removeFromDevice = useContext(RemoveFromDeviceContext);
  const queryClient = useQueryClient();
  const actions = listMessageActions(props, {
    openProfile,
    ...tools,
    isOwn: event.pubkey === user?.pubkey,
    extraActions: extraActionsOf(event),
    hide: canHide ? hide : undefined,
    askToReport: user && destination && (() => setReporting(true)),
    authorActions: author.actions,
  });
  const dialogs = (
    <>
      {author.dialogs}
      {isReporting && user && destination && (
        <AskedPart onFailure={() => setReporting(false)}>
          <ReportDialog
            target={messageReportTarget(event, rumor !== undefined, destination)}
            destination={destination}
            onRemoveLocal={removeFromDevice && (() => void removeFromDevice(user.pubkey, event, { queryClient }))}
            onClose={() => setReporting(false)}
          />
        </AskedPart>
      )}
    </>
  );
  return { actions, dialogs };
}
