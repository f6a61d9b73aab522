import { copyText } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildShareUrl } from '#src/shell/routes/route-functions.ts';
import { buildRoutePath, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { DIALOG_TEXTS } from './dialog-texts.ts';

export const dialogRoute = (communityId: string, dialogId: string): TavrineRoute => ({
  kind: 'tavrine',
  communityId,
  pane: 'dialogs',
  dialogId,
});

/** Stored in the history entry of a dialog: the message at which it was opened. */
export interface DialogVisit {
  readonly dialogMessageId?: string | undefined;
}

/** Navigates to the dialogs of the page's community. */
export function useDialogLinks() {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { communityId } = useCommunityPage();
  return {
    openAt: (dialogId: string, message?: Pick<TimelineMessage, 'id'>) => {
      const state: DialogVisit = { dialogMessageId: message?.id };
      void navigate(buildRoutePath(dialogRoute(communityId, dialogId)), { state });
    },
    copyLink: async (dialogId: string) => {
      try {
        await copyText(buildShareUrl(dialogRoute(communityId, dialogId)));
        toast({ title: formatMessage(COMMON_MESSAGES.copied) });
      } catch {
        toast({ title: formatMessage(DIALOG_TEXTS.copyFailed), variant: 'destructive' });
      }
    },
  };
}
