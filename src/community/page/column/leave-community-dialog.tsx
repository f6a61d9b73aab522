import { LogOut } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useCommunityActions } from '#src/community/admin/use-community-actions.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  leaveTitle: { id: 'leaveCommunityDialog.leaveTitle', defaultMessage: 'Leave {name}?' },
  leaveHint: {
    id: 'leaveCommunityDialog.leaveHint',
    defaultMessage: 'Its channels go from all your devices. You can come back with an invite.',
  },
  leave: { id: 'leaveCommunityDialog.leave', defaultMessage: 'Leave' },
  removeTitle: { id: 'leaveCommunityDialog.removeTitle', defaultMessage: 'Remove {name}?' },
  removeHint: {
    id: 'leaveCommunityDialog.removeHint',
    defaultMessage: 'Its channels go from all your devices. Nobody can join it any more.',
  },
  failed: { id: 'tavrinePage.leave.failed', defaultMessage: "Couldn't leave" },
});

/** Open while rendered. Navigates to the home page after leaving. */
export function LeaveCommunityDialog({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage } = useAppIntl();
  const { community, isDissolved, name } = useCommunityPage();
  const { isLeaving, leave } = useCommunityActions(community);
  const navigate = useNavigate();
  const confirm = async () => {
    try {
      await leave();
      await navigate('/');
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.failed), error);
      onClose();
    }
  };
  return (
    <ConfirmDialog
      tone="destructive"
      icon={<LogOut />}
      title={formatMessage(isDissolved ? MESSAGES.removeTitle : MESSAGES.leaveTitle, { name })}
      description={formatMessage(isDissolved ? MESSAGES.removeHint : MESSAGES.leaveHint)}
      confirmLabel={formatMessage(isDissolved ? COMMON_MESSAGES.remove : MESSAGES.leave)}
      busy={isLeaving}
      onCancel={() => !isLeaving && onClose()}
      onConfirm={() => void confirm()}
    />
  );
}
