import { useEffect, useRef, useState } from 'react';
import { copyText } from '#src/core/media/clipboard.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';

const SHOWN_MS = 1_500;

interface CopyTexts {
  readonly copied?: MessageDescriptor;
  readonly failed: MessageDescriptor;
}

/** Copies a text and says what became of it, in words that name the text. */
export function useToldCopy(text: string, { copied, failed }: CopyTexts) {
  const { formatMessage } = useAppIntl();
  const [isCopied, setIsCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = async () => {
    try {
      await copyText(text);
    } catch {
      toast({ title: formatMessage(failed), variant: 'destructive' });
      return;
    }
    if (copied) toast({ title: formatMessage(copied) });
    clearTimeout(timer.current);
    setIsCopied(true);
    timer.current = setTimeout(() => setIsCopied(false), SHOWN_MS);
  };
  return { isCopied, copy: () => void copy() };
}
