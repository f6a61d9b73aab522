import { Check, ScrollText } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { RulesText } from './rules-text.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'apply.landing.rules', defaultMessage: 'Rules' },
  accept: { id: 'apply.rules.accept', defaultMessage: 'I accept' },
});

export interface RulesDialogProps {
  readonly open: boolean;
  readonly text: string;
  readonly onOpenChange: (open: boolean) => void;
  /** If omitted, the rules are shown without a button to accept them. */
  readonly onAccept?: () => void;
}

export function RulesDialog({ onAccept, onOpenChange, open, text }: RulesDialogProps) {
  const { formatMessage } = useAppIntl();
  const title = formatMessage(MESSAGES.title);
  const accept = () => {
    onAccept?.();
    onOpenChange(false);
  };
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent title={title} aria-describedby={undefined}>
        <ChromeDialogHeader icon={<ScrollText />} title={title} />
        <ScrollArea aria-label={title} className="max-h-[60dvh]">
          <RulesText text={text} />
        </ScrollArea>
        <ChromeDialogFooter>
          {onAccept ? (
            <Button variant="primary" icon={<Check className="size-4" />} onClick={accept}>
              {formatMessage(MESSAGES.accept)}
            </Button>
          ) : (
            <Button onClick={() => onOpenChange(false)}>{formatMessage(COMMON_MESSAGES.close)}</Button>
          )}
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}
