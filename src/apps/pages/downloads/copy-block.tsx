import { Check, Copy } from 'lucide-react';
import { copyText } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';

const MESSAGES = messageDescriptorMap({
  copyCommands: { id: 'downloadsPage.copyCommands', defaultMessage: 'Copy commands' },
  failed: { id: 'downloadsPage.copyFailed.title', defaultMessage: 'Copy failed' },
  failedCommands: {
    id: 'downloadsPage.copyFailed.description',
    defaultMessage: 'Select the commands and copy them manually.',
  },
});
const COPIED_MS = 2_000;

interface CopyBlockProps {
  readonly lines: readonly string[];
  /** The label of its button. */
  readonly label: string;
  /** Shown before each line, but never copied. */
  readonly prompt?: string;
  /** What the user can do if copying fails. */
  readonly hint?: string;
}

export function CopyBlock({ hint, label, lines, prompt }: CopyBlockProps) {
  const { formatMessage } = useAppIntl();
  const [isCopied, setCopied] = useBriefly<true>(COPIED_MS);
  const copy = async () => {
    try {
      await copyText(lines.join('\n'));
      setCopied(true);
    } catch {
      toast({ title: formatMessage(MESSAGES.failed), description: hint, variant: 'destructive' });
    }
  };
  return (
    <div className="flex items-start gap-2 rounded-md border border-line bg-wash py-1 ps-3 pe-1">
      <pre className="min-w-0 flex-1 py-1.5 text-start font-mono text-sm leading-5 wrap-anywhere whitespace-pre-wrap">
        {lines.map((line) => (
          <code key={line} className="block">
            {prompt && <span className="text-muted-foreground select-none">{prompt}</span>}
            {line}
          </code>
        ))}
      </pre>
      <IconButton label={isCopied ? formatMessage(COMMON_MESSAGES.copied) : label} onClick={() => void copy()}>
        {isCopied ? <Check /> : <Copy />}
      </IconButton>
    </div>
  );
}

/** Commands for a terminal. */
export function CommandBlock({ commands }: { readonly commands: readonly string[] }) {
  const { formatMessage } = useAppIntl();
  const [label, hint] = [formatMessage(MESSAGES.copyCommands), formatMessage(MESSAGES.failedCommands)];
  return <CopyBlock lines={commands} prompt="$ " label={label} hint={hint} />;
}
