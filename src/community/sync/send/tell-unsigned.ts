import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';

const NOT_SIGNED = { id: 'useChannel.notSigned', defaultMessage: "Your message wasn't signed" };

/** The message itself says only that it was not sent. Whoever has declined it here needs no reason. */
export function tellUnsigned(reason: unknown, title = translate(NOT_SIGNED)): void {
  if (!(reason instanceof Error) || reason.name === 'AbortError') return;
  toast({ title, description: reason.message, variant: 'destructive' });
}
