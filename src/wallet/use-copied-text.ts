/*
 * Copies a text on request, reports success or failure in a toast, and raises a flag for a short
 * time so that the caller can show that it worked.
 */
import { copyText } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';

const TEXTS = messageDescriptorMap({
  copyFailed: { id: 'genericPaymentContent.copyFailed', defaultMessage: 'Copy failed' },
  copyManually: { id: 'genericPaymentContent.copyManually', defaultMessage: 'Please copy manually.' },
});

const COPIED_MS = 2_000;

/** Copies a payment address or link. `description`: text of the toast. */
export function useCopiedText(
  text: string,
  description: string,
): { readonly isCopied: boolean; readonly copy: () => void } {
  // The default turns an unset value into false, so callers get a plain boolean.
  const [isCopied = false, setCopied] = useBriefly<boolean>(COPIED_MS);
  const copy = async () => {
    try {
      await copyText(text);
      // Must stay after the await: if `copyText` rejects, the flag isn't raised and the catch asks
      // the user to copy by hand.
      setCopied(true);
      toast({ title: translate(COMMON_MESSAGES.copied), description });
    } catch {
      toast({ title: translate(TEXTS.copyFailed), description: translate(TEXTS.copyManually), variant: 'destructive' });
    }
  };
  // Drops the promise, so `copy` can serve directly as an event handler.
  return { isCopied, copy: () => void copy() };
}
