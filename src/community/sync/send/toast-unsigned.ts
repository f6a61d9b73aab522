import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';

const NOT_SIGNED = { id: 'useChannel.notSigned', defaultMessage: "Your message wasn't signed" };

/**
 * Shows why signing failed, because the message itself only shows that it wasn't sent. Not needed if the user
 * cancelled.
 */
export function toastUnsigned(reason: unknown, title = translate(NOT_SIGNED)): void {
  if (!(reason instanceof Error) || reason.name === 'AbortError') return;
  toast({ title, description: reason.message, variant: 'destructive' });
}
