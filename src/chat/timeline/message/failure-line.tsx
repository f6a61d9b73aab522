'use no memo';

import { CircleAlert } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';

const MESSAGES = messageDescriptorMap({
  failed: { id: 'chatMessage.failedToSend', defaultMessage: 'Failed to send.' },
  discard: { id: 'chatMessage.discard', defaultMessage: 'Discard' },
});

export interface FailureLineProps {
  readonly onRetry: (() => void) | undefined;
  readonly onDiscard: (() => void) | undefined;
}

/** Shown under a message that no relay has accepted. */
export function FailureLine({ onRetry, onDiscard }: FailureLineProps) {
  const { formatMessage } = useAppIntl();
  const classes = 'h-6.5 px-2 touch:h-9';
  return (
    <div role="alert" className="flex flex-wrap items-center gap-x-1.5 gap-y-0.5 text-sm text-error">
      <CircleAlert aria-hidden className="size-4" />
      {formatMessage(MESSAGES.failed)}
      {onRetry && (
        <Button variant="ghost" size="small" className={`${classes} text-foreground`} onClick={onRetry}>
          {formatMessage(COMMON_MESSAGES.retry)}
        </Button>
      )}
      {onDiscard && (
        <Button variant="ghost" size="small" className={`${classes} text-foreground`} onClick={onDiscard}>
          {formatMessage(MESSAGES.discard)}
        </Button>
      )}
    </div>
  );
}
