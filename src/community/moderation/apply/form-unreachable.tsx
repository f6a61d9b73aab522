import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { type MessageDescriptor, messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';

const LOAD_FAILED = messageDescriptor({
  id: 'apply.loadFailed',
  defaultMessage: "Couldn't load the application form",
});

export interface FormUnreachableProps {
  readonly isRetrying: boolean;
  readonly onRetry: () => void;
  /** Message to show if something else than the form couldn't be loaded. */
  readonly message?: MessageDescriptor;
}

/** Shown when no relay answered. */
export function FormUnreachable({ isRetrying, message = LOAD_FAILED, onRetry }: FormUnreachableProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="m-auto grid justify-items-center gap-3 py-6">
      <p role="alert">{formatMessage(message)}</p>
      <Button busy={isRetrying} onClick={onRetry}>
        {formatMessage(COMMON_MESSAGES.retry)}
      </Button>
    </div>
  );
}
