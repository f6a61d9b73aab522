import type { ReactNode } from 'react';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { SlashCommandAction } from '#src/chat/timeline/panels/slash/slash-commands.ts';
import type { ThreadRouteState } from '#src/chat/timeline/panels/thread/use-thread-panel.ts';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import { groupMemberConfirmation } from '../member-confirmations.ts';

const MESSAGES = messageDescriptorMap({
  nothingToAnswer: { id: 'groupChat.noMessageToThread', defaultMessage: 'No message to thread' },
  sendFirst: { id: 'groupChat.sendFirst', defaultMessage: 'Send a message first.' },
  removed: { id: 'groupChat.userRemoved', defaultMessage: 'User removed' },
  removedText: {
    id: 'groupChat.userRemovedDescription',
    defaultMessage: 'The user was removed from the channel.',
  },
  notRemoved: { id: 'groupChat.userNotRemoved', defaultMessage: "Couldn't remove this person" },
});

export interface SlashActionsOptions {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  /** The last message of the conversation. */
  readonly newest: TimelineMessage | undefined;
}

export interface SlashActions {
  readonly onSlashAction: (action: SlashCommandAction) => Promise<void>;
  readonly dialog: ReactNode;
}

/** Executes the commands of a group's composer. */
export function useSlashActions({ groupId, newest, relayUrl }: SlashActionsOptions): SlashActions {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { removeUser } = useGroupModeration(relayUrl, groupId);
  const [ask, dialog] = useQuestion();

  const openThread = () => {
    if (!newest) {
      toast({ title: formatMessage(MESSAGES.nothingToAnswer), description: formatMessage(MESSAGES.sendFirst) });
      return;
    }
    const state: ThreadRouteState = { threadAutoFocus: true };
    const open = () => {
      // The thread doesn't take the focus from another text field.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      void navigate(buildRoutePath({ kind: 'nip29', relayUrl, groupId, threadRoot: newest.id }), { state });
    };
    // The composer with the command gets its focus back in the next frame.
    requestAnimationFrame(() => requestAnimationFrame(open));
  };
  const remove = async (pubkey: string, reason?: string) => {
    const { confirmLabel, consequences, icon: Icon, title } = groupMemberConfirmation('kick');
    const description = consequences.join(' ');
    if (!(await ask({ title, description, confirmLabel, icon: <Icon />, tone: 'destructive' }))) return;
    try {
      await removeUser({ pubkey: pubkey as Pubkey, ...(reason && { reason }) });
      toast({ title: formatMessage(MESSAGES.removed), description: formatMessage(MESSAGES.removedText) });
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.notRemoved), error);
    }
  };
  return {
    dialog,
    async onSlashAction(action) {
      if (action.kind === 'openThread') openThread();
      if (action.kind === 'kick') await remove(action.pubkey);
      if (action.kind === 'ban') await remove(action.pubkey, action.reason);
    },
  };
}
