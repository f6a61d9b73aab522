import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';

export interface DocumentButtonsProps {
  readonly submitLabel: string;
  readonly isReady: boolean;
  /** Files are still uploading. */
  readonly isBusy: boolean;
  readonly onCancel: (() => void) | undefined;
  readonly onSubmit: () => void;
}

/** The buttons below a longer text. */
export function DocumentButtons({ isBusy, isReady, onCancel, onSubmit, submitLabel }: DocumentButtonsProps) {
  const { formatMessage } = useAppIntl();
  return (
    <span className="ms-auto flex gap-2 p-1">
      {onCancel && (
        <Button variant="ghost" onClick={onCancel}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
      )}
      <Button
        variant="primary"
        busy={isBusy}
        disabled={!isReady}
        // Leaves the focus in the text box, which keeps a phone's keyboard open.
        onMouseDown={(press) => press.preventDefault()}
        onClick={onSubmit}
      >
        {submitLabel}
      </Button>
    </span>
  );
}
