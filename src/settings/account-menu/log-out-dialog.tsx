import { LogOut } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { logOut } from '#src/onboarding/logout/log-out.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'logOutDialog.title', defaultMessage: 'Log out?' },
  unsent: {
    id: 'logOutDialog.unsent',
    defaultMessage:
      '{count, plural, one {A message hasn’t been sent yet and would be lost.} other {# messages haven’t been sent yet and would be lost.}}',
  },
  logOut: { id: 'accountSwitcher.logOut', defaultMessage: 'Log out' },
});

export interface LogOutDialogProps {
  readonly unsentCount: number;
  readonly onClose: () => void;
}

/** Before something that exists only on this device goes with the account. */
export function LogOutDialog({ unsentCount, onClose }: LogOutDialogProps) {
  const { formatMessage } = useAppIntl();
  return (
    <ConfirmDialog
      tone="destructive"
      icon={<LogOut />}
      title={formatMessage(MESSAGES.title)}
      description={formatMessage(MESSAGES.unsent, { count: unsentCount })}
      confirmLabel={formatMessage(MESSAGES.logOut)}
      onCancel={onClose}
      onConfirm={() => void logOut()}
    />
  );
}
