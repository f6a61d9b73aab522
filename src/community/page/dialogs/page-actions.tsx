'use no memo';

import { useEffect, useState, type ReactNode } from 'react';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { EVENT_ID } from '#src/chat/timeline/dom-attributes.ts';
import { MessageSelectionContext } from '#src/chat/timeline/list/selection/message-selection.ts';
import { MessageExtraActionsContext } from '#src/chat/timeline/message/menu/extra-actions.ts';
import {
  UserModerationContext,
  type UserModerationRules,
} from '#src/chat/timeline/panels/moderation/user-moderation-context.ts';
import { MessageToolsContext, NO_MESSAGE_TOOLS } from '#src/community/view/message-tools.ts';
import { PageDialogContext, type PageDialog } from '#src/community/view/page-dialogs.ts';

const PageDialogs = lazyPart('page', async () => (await import('./page-dialogs.tsx')).PageDialogs);
const PageTools = lazyPart('page', async () => (await import('./page-tools.tsx')).PageTools);

/** Unknown actions aren't offered, especially not reports, which would be public. */
const NOT_KNOWN: UserModerationRules = { actionsFor: () => [], reportTo: 'nobody' };

/** Provides the actions for members and messages, and renders the page's dialogs. */
export function PageActions({ children }: { readonly children: ReactNode }) {
  const [rules, setRules] = useState(NOT_KNOWN);
  const [tools, setTools] = useState(NO_MESSAGE_TOOLS);
  const [dialog, setDialog] = useState<PageDialog>();
  // An action that finishes after its dialog was closed must not close the next one.
  const close = () => setDialog((now) => (now === dialog ? undefined : now));
  // The user may be about to open a message's menu, to which nothing is added while it is open.
  const [isNeeded, setIsNeeded] = useState(false);
  useEffect(() => {
    const onPointer = ({ target }: Event) => {
      if (target instanceof Element && target.closest(`[${EVENT_ID}]`)) setIsNeeded(true);
    };
    window.addEventListener('pointerover', onPointer);
    return () => window.removeEventListener('pointerover', onPointer);
  }, []);
  return (
    <PageDialogContext value={setDialog}>
      <LaterPart isNeeded={isNeeded}>
        <PageTools onRules={setRules} onTools={setTools} />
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
