import { Braces, Check, Copy } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCopied } from '#src/chat/render/content/use-copied.ts';
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'eventJsonDialog.title', defaultMessage: 'Event JSON' },
  copy: { id: 'jsonBlock.copy', defaultMessage: 'Copy JSON' },
});

export interface EventJsonDialogProps {
  readonly onClose: () => void;
  readonly source: object;
  /** Explains what kind of event this is. */
  readonly description: string;
}

/** Shows an event's JSON. */
export function EventJsonDialog({ onClose, source, description }: EventJsonDialogProps) {
  const { formatMessage } = useAppIntl();
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-2xl">
        <DialogHeader>
          <DialogTitle className="chrome-title flex items-center justify-center gap-2 sm:justify-start">
            <Braces aria-hidden className="size-5" />
            {formatMessage(MESSAGES.title)}
          </DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        <JsonBlock json={JSON.stringify(source, null, 2)} />
      </DialogContent>
    </Dialog>
  );
}

export interface JsonBlockProps {
  readonly json: string;
}

export function JsonBlock({ json }: JsonBlockProps) {
  const { formatMessage } = useAppIntl();
  const { isCopied, copy } = useCopied(json);
  return (
    <div className="relative min-w-0">
      <pre
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls, also from the keyboard
        tabIndex={0}
        className="max-h-[60dvh] overflow-auto rounded-md bg-wash-2 p-3 pe-12 font-mono text-xs"
      >
        {json}
      </pre>
      <IconButton
        label={formatMessage(isCopied ? COMMON_MESSAGES.copied : MESSAGES.copy)}
        onClick={copy}
        className="absolute! end-1 top-1 bg-secondary"
      >
        {isCopied ? <Check className="size-4" /> : <Copy className="size-4" />}
      </IconButton>
    </div>
  );
}
