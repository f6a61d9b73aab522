import { copyText } from '#src/core/media/clipboard.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';

const SHOWN_MS = 1_500;

interface CopyTexts {
  readonly copied?: MessageDescriptor;
  readonly failed: MessageDescriptor;
}

/** Copies a text and reports the result with the given messages. */
export function useCopyWithToast(text: string, { copied, failed }: CopyTexts) {
  const { formatMessage } = useAppIntl();
  const [isCopied = false, setCopied] = useBriefly<boolean>(SHOWN_MS);
  const copy = async () => {
    try {
      await copyText(text);
    } catch {
      toast({ title: formatMessage(failed), variant: 'destructive' });
      return;
    }
    if (copied) toast({ title: formatMessage(copied) });
    setCopied(true);
  };
  return { isCopied, copy: () => void copy() };
}
