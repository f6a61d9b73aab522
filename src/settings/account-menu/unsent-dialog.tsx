import { ArrowLeftRight, LogOut } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { Unsent } from '#src/onboarding/logout/last-words.ts';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  logOutTitle: { id: 'logOutDialog.title', defaultMessage: 'Log out?' },
  lost: {
    id: 'logOutDialog.unsent',
    defaultMessage:
      '{count, plural, one {A message hasn’t been sent yet and would be lost.} other {# messages haven’t been sent yet and would be lost.}}',
  },
  readers: {
    id: 'logOutDialog.readers',
    defaultMessage:
      'Some of your private messages may never arrive, because OSTREL is still looking for their readers’ relays.',
  },
  changes: {
    id: 'logOutDialog.changes',
    defaultMessage: 'Your relays don’t have your latest settings, lists or profile yet. Those changes would be lost.',
  },
  keys: {
    id: 'logOutDialog.keys',
    defaultMessage:
      'A community doesn’t have its new keys yet. Whoever you have banned there could go on reading. Stay signed in until it is done.',
  },
  payment: {
    id: 'logOutDialog.payment',
    defaultMessage:
      'A payment may still be on its way, and OSTREL would no longer ask about it. Look into your wallet before you pay again.',
  },
  unknown: {
    id: 'logOutDialog.unknown',
    defaultMessage: 'This device can’t tell whether everything has been sent. Anything that hasn’t would be lost.',
  },
  sending: { id: 'logOutDialog.sending', defaultMessage: 'Sending your last changes…' },
  logOut: { id: 'accountSwitcher.logOut', defaultMessage: 'Log out' },
  switchTitle: { id: 'unsentDialog.switchTitle', defaultMessage: 'Switch accounts?' },
  waiting: {
    id: 'unsentDialog.waiting',
    defaultMessage:
      '{count, plural, one {A message hasn’t been sent yet. It waits until you come back to this account.} other {# messages haven’t been sent yet. They wait until you come back to this account.}}',
  },
  waitingChanges: {
    id: 'unsentDialog.waitingChanges',
    defaultMessage: 'Your relays don’t have your latest changes yet. They are sent when you come back to this account.',
  },
  switchAccount: { id: 'unsentDialog.switch', defaultMessage: 'Switch' },
});

export interface UnsentDialogProps {
  /** Undefined while it is still being sent. */
  readonly unsent: Unsent | 'unknown' | undefined;
  /** Whether the account stays on the device with its messages. */
  readonly isStaying: boolean;
  readonly onClose: () => void;
  readonly onLeave: () => void;
}

/** Shown before leaving an account while something that it has written exists only on this device. */
export function UnsentDialog({ unsent, isStaying, onClose, onLeave }: UnsentDialogProps) {
  const { formatMessage } = useAppIntl();
  const {
    hasChanges,
    isPaying,
    messages: count = 0,
    owesKeys,
    seeksReaders,
  } = typeof unsent === 'object' ? unsent : {};
  const reasons = [
    !unsent && formatMessage(MESSAGES.sending),
    unsent === 'unknown' && formatMessage(MESSAGES.unknown),
    count > 0 && formatMessage(isStaying ? MESSAGES.waiting : MESSAGES.lost, { count }),
    seeksReaders && formatMessage(MESSAGES.readers),
    hasChanges && formatMessage(isStaying ? MESSAGES.waitingChanges : MESSAGES.changes),
    owesKeys && formatMessage(MESSAGES.keys),
    isPaying && formatMessage(MESSAGES.payment),
  ];
  return (
    <ConfirmDialog
      tone={isStaying || !unsent ? undefined : 'destructive'}
      icon={isStaying ? <ArrowLeftRight /> : <LogOut />}
      title={formatMessage(isStaying ? MESSAGES.switchTitle : MESSAGES.logOutTitle)}
      description={reasons.filter(Boolean).join(' ')}
      confirmLabel={formatMessage(isStaying ? MESSAGES.switchAccount : MESSAGES.logOut)}
      busy={!unsent}
      onCancel={onClose}
      onConfirm={onLeave}
    />
  );
}
