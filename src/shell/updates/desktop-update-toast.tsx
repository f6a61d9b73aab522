import { useEffect, useEffectEvent } from 'react';
import { onDesktopWebUpdateReady, restartDesktopForWebUpdate } from '#src/core/desktop/desktop-window.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ToastAction } from '../ui/toasts/toast-action.tsx';
import { toast, type ToastHandle } from '../ui/toasts/toast.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'desktopUpdateToast.title', defaultMessage: 'Update available' },
  description: { id: 'desktopUpdateToast.description', defaultMessage: 'Restart OSTREL to use the new version.' },
  restart: { id: 'desktopUpdateToast.restart', defaultMessage: 'Restart' },
  restartAlt: { id: 'desktopUpdateToast.restartAlt', defaultMessage: 'Restart OSTREL to update' },
});

/** The desktop shell downloads new versions itself. This offers to restart when it suits the user. */
export function DesktopUpdateToast() {
  const { formatMessage } = useAppIntl();
  const offer = useEffectEvent(() =>
    toast({
      title: formatMessage(MESSAGES.title),
      description: formatMessage(MESSAGES.description),
      duration: Infinity,
      action: (
        <ToastAction altText={formatMessage(MESSAGES.restartAlt)} onClick={restartDesktopForWebUpdate}>
          {formatMessage(MESSAGES.restart)}
        </ToastAction>
      ),
    }),
  );
  useEffect(() => {
    let offered: ToastHandle | undefined;
    const release = onDesktopWebUpdateReady(() => {
      offered = offer();
    });
    return () => {
      release();
      // While the user logs in, this is mounted anew and offers it again.
      offered?.dismiss();
    };
  }, []);
  return null;
}
