import { Check, Copy } from 'lucide-react';
import { copyText } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';

const COPY_FAILED = messageDescriptor({ id: 'inviteDialog.copyFailed', defaultMessage: 'Copy failed' });

const COPIED_MS = 1_500;

export interface LinkCopies {
  /** The link that was just copied. */
  readonly copied: string | undefined;
  /** Resolves to whether the link was copied. Errors are shown in a toast. */
  readonly copy: (url: string) => Promise<boolean>;
}

export function useLinkCopies(): LinkCopies {
  const { formatMessage } = useAppIntl();
  const [copied, setCopied] = useBriefly<string>(COPIED_MS);
  const copy = (url: string) =>
    copyText(url).then(
      () => {
        setCopied(url);
        return true;
      },
      () => {
        toast({ title: formatMessage(COPY_FAILED), variant: 'destructive' });
        return false;
      },
    );
  return { copied, copy };
}

/** An invite link with a copy button. */
export function LinkField({ copies: { copied, copy }, url }: { readonly copies: LinkCopies; readonly url: string }) {
  const { formatMessage } = useAppIntl();
  return (
    <>
      <Input
        readOnly
        value={url}
        aria-label={formatMessage(COMMON_MESSAGES.copyLink)}
        className="min-w-0 grow basis-24 font-mono text-xs"
        onFocus={(event) => event.currentTarget.select()}
      />
      <IconButton label={formatMessage(COMMON_MESSAGES.copyLink)} onClick={() => void copy(url)}>
        {copied === url ? <Check /> : <Copy />}
      </IconButton>
    </>
  );
}
