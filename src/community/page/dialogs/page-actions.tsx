'use no memo';

import { useState, type ReactNode } from 'react';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { MessageSelectionContext } from '#src/chat/timeline/list/selection/message-selection.ts';
import { MessageExtraActionsContext } from '#src/chat/timeline/message/menu/extra-actions.ts';
import {
  UserModerationContext,
  type UserModerationRules,
} from '#src/chat/timeline/panels/moderation/user-moderation-context.ts';
import { MessageToolsContext, NO_MESSAGE_TOOLS } from '#src/community/view/message-tools.ts';
import { PageDialogContext, type PageDialog } from '#src/community/view/page-dialogs.ts';

const MemberActions = lazyPart('page', async () => (await import('./member-actions.tsx')).MemberActions);
const MessageToolbox = lazyPart(
  'page',
  async () => (await import('#src/community/features/choosing/message-toolbox.tsx')).MessageToolbox,
);
const ModerationQuestion = lazyPart('page', async () => (await import('./moderation-question.tsx')).ModerationQuestion);
const PageDialogs = lazyPart('page', async () => (await import('./page-dialogs.tsx')).PageDialogs);

/** Unknown actions aren't offered, especially not reports, which would be public. */
const NOT_KNOWN: UserModerationRules = { actionsFor: () => [], reportTo: 'nobody' };

/** Provides the actions for members and messages, and renders the page's dialogs. */
export function PageActions({ children }: { readonly children: ReactNode }) {
  const [rules, setRules] = useState(NOT_KNOWN);
  const [tools, setTools] = useState(NO_MESSAGE_TOOLS);
  const [dialog, setDialog] = useState<PageDialog>();
  // An action that finishes after its dialog was closed must not close the next one.
  const close = () => setDialog((now) => (now === dialog ? undefined : now));
  return (
    <PageDialogContext value={setDialog}>
      <LaterPart>
        <MemberActions onChange={setRules} />
        <MessageToolbox onChange={setTools} />
        <ModerationQuestion />
      </LaterPart>
      <UserModerationContext value={rules}>
        <MessageToolsContext value={tools}>
          <MessageExtraActionsContext value={tools.actionsFor}>
            <MessageSelectionContext value={tools.selection}>{children}</MessageSelectionContext>
          </MessageExtraActionsContext>
          {dialog && (
            <AskedPart onFailure={close}>
              <PageDialogs dialog={dialog} onClose={close} />
            </AskedPart>
          )}
        </MessageToolsContext>
      </UserModerationContext>
    </PageDialogContext>
  );
}
