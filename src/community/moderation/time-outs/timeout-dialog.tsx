import { nowSeconds } from '#src/core/clock.ts';
import { formatDateTime } from '#src/core/time-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useGuestbookModeration } from '#src/community/admin/guestbook/use-guestbook-moderation.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { PersonDialog } from '#src/community/view/page-dialogs.ts';
import { MemberTimeoutDialog } from './member-timeout-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  timedOut: { id: 'tavrinePage.timeout.done', defaultMessage: 'Member timed out' },
  timedOutUntil: {
    id: 'tavrinePage.timeout.description',
    defaultMessage: 'They can read, but not post, until {until}.',
  },
});

export interface TimeoutDialogProps extends PersonDialog {
  readonly onClose: () => void;
}

export function TimeoutDialog({ onClose, pubkey }: TimeoutDialogProps) {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { timeout } = useGuestbookModeration(community);
  return (
    <MemberTimeoutDialog
      {...{ pubkey, onClose }}
      onSubmit={async (seconds) => {
        const until = formatDateTime(nowSeconds() + seconds);
        await timeout(pubkey, seconds);
        toast({
          title: formatMessage(MESSAGES.timedOut),
          description: formatMessage(MESSAGES.timedOutUntil, { until }),
        });
      }}
    />
  );
}
