import { useQueryClient } from '@tanstack/react-query';
import { useContext, useState } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useOpenProfile } from '#src/shell/routes/use-open-profile.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useHiddenMessages } from '../../list/hidden/use-hidden-messages.tsx';
import { ReportDialog, useUserModeration, type UserModeration } from '../../panels/moderation/use-user-moderation.tsx';
import { UserModerationContext } from '../../panels/moderation/user-moderation-context.ts';
import { messageReportTarget } from '../../panels/report/report.ts';
import type { ChatMessageProps, MessageAction } from '../types.ts';
import { zapAction } from '../zaps/zap-action.ts';
import { MessageExtraActionsContext } from './extra-actions.ts';
import { listMessageActions, type ActionSurroundings } from './message-actions.ts';
import { RemoveFromDeviceContext } from './remove-from-device.ts';

const EventJsonDialog = lazyPart('elsewhere', async () => (await import('./event-json-dialog.tsx')).EventJsonDialog);

const MESSAGES = messageDescriptorMap({
  rumor: { id: 'chatMessage.rawRumor', defaultMessage: 'The raw, unsigned rumor for this message.' },
  event: { id: 'chatMessage.rawEvent', defaultMessage: 'The raw signed event for this message.' },
});

/** What the message component contributes to its menus. */
export type MessageTools = Pick<ActionSurroundings, 'isTouch' | 'isSelecting' | 'startSelectText' | 'askToDelete'>;

export interface MessageMenuContent extends Pick<UserModeration, 'dialogs'> {
  readonly actions: readonly MessageAction[];
}

/** Call this only where a menu is open or the hover bar is shown, so that other rows don't pay for it. */
export function useMessageActions(props: ChatMessageProps, tools: MessageTools): MessageMenuContent {
  const { event, identityOverride, rumor } = props;
  const { user } = useContext(CurrentUserContext);
  const { canHide, hide } = useHiddenMessages();
  const extraActionsOf = useContext(MessageExtraActionsContext);
  const author = useUserModeration(identityOverride ? undefined : event.pubkey, { report: false });
  const openProfile = useOpenProfile();
  const { askToReport, reportTo } = useContext(UserModerationContext) ?? {};
  const [isReporting, setReporting] = useState(false);
  const removeFromDevice = useContext(RemoveFromDeviceContext);
  const queryClient = useQueryClient();
  const report = user &&
    reportTo !== 'nobody' && {
      target: messageReportTarget(event, { isPublic: !reportTo, isRumor: rumor !== undefined }),
      onRemoveLocal: removeFromDevice && (() => void removeFromDevice(user.pubkey, event, { queryClient })),
    };
  const [isJsonShown, setJsonShown] = useState(false);
  const actions = listMessageActions(props, {
    openProfile,
    showJson: () => setJsonShown(true),
    ...tools,
    isOwn: event.pubkey === user?.pubkey,
    zap: zapAction(props, user?.pubkey),
    extraActions: extraActionsOf(event),
    hide: canHide ? hide : undefined,
    askToReport: report ? () => (askToReport ? askToReport(report) : setReporting(true)) : undefined,
    authorActions: author.actions,
  });
  const dialogs = (
    <>
      {author.dialogs}
      {isReporting && report && (
        <AskedPart onFailure={() => setReporting(false)}>
          <ReportDialog {...report} onClose={() => setReporting(false)} />
        </AskedPart>
      )}
      {isJsonShown && <MessageJson {...props} onClose={() => setJsonShown(false)} />}
    </>
  );
  return { actions, dialogs };
}

function MessageJson({ event, rumor, onClose }: ChatMessageProps & { readonly onClose: () => void }) {
  // `renderKey` isn't part of the event.
  const { renderKey: _, ...source } = rumor ?? event;
  return (
    <AskedPart onFailure={onClose}>
      <EventJsonDialog
        source={source}
        description={translate(rumor ? MESSAGES.rumor : MESSAGES.event)}
        onClose={onClose}
      />
    </AskedPart>
  );
}
