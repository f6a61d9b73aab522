import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { copyText } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/icon-button.tsx';
import { Input } from '#src/shell/ui/input.tsx';
import { toast } from '#src/shell/ui/toast.ts';

export const COPY_FAILED = messageDescriptor({ id: 'inviteDialog.copyFailed', defaultMessage: 'Copy failed' });

const COPIED_MS = 1_500;

/** An invite link to look at and to copy. */
export function LinkField({ url }: { readonly url: string }) {
  const { formatMessage } = useAppIntl();
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(setCopied, COPIED_MS, false);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () =>
    copyText(url).then(
      () => setCopied(true),
      () => void toast({ title: formatMessage(COPY_FAILED), variant: 'destructive' }),
    );
  return (
    <>
      <Input
        readOnly
        value={url}
        aria-label={formatMessage(COMMON_MESSAGES.copyLink)}
        className="min-w-0 flex-1 font-mono text-xs"
        onFocus={(event) => event.currentTarget.select()}
      />
      <IconButton label={formatMessage(COMMON_MESSAGES.copyLink)} onClick={() => void copy()}>
        {isCopied ? <Check /> : <Copy />}
      </IconButton>
    </>
  );
}
