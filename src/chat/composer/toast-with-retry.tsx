import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { translate } from '#src/i18n/translate.ts';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast, type ToastContent, type ToastHandle } from '#src/shell/ui/toasts/toast.ts';

/** Shows a failure that may be temporary. The toast stays until the user has dealt with it. */
export function toastWithRetry(failure: ToastContent, retry: () => void): ToastHandle {
  const again = translate(COMMON_MESSAGES.tryAgain);
  return toast({
    ...failure,
    duration: Infinity,
    action: (
      <ToastAction altText={again} onClick={retry}>
        {again}
      </ToastAction>
    ),
  });
}
