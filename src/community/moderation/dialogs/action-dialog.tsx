import { useRef, type ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import {
  ChromeDialogContent,
  ChromeDialogFooter,
  ChromeDialogHeader,
  Dialog,
  type ChromeDialogHeaderProps,
} from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';

export interface ActionDialogProps extends Pick<ChromeDialogHeaderProps, 'icon' | 'tone' | 'description'> {
  /** The accessible name. The visible title is `heading`. */
  readonly title: string;
  readonly heading: string;
  readonly children?: ReactNode;
  readonly error?: string | undefined;
  readonly confirmLabel: string;
  readonly isRunning: boolean;
  readonly isConfirmDisabled?: boolean;
  /** Whether the action has completed or continues without the dialog, so that it can't be cancelled. */
  readonly isDone?: boolean;
  readonly isCloseDisabled?: boolean;
  readonly onClose: () => void;
  readonly onConfirm: () => void;
}

/** Asks for confirmation of a moderation action and shows its progress. Open while rendered. */
export function ActionDialog({
  children,
  confirmLabel,
  error,
  heading,
  isCloseDisabled = false,
  isConfirmDisabled = false,
  isDone = false,
  isRunning,
  onClose,
  onConfirm,
  title,
  tone,
  ...header
}: ActionDialogProps) {
  const { formatMessage } = useAppIntl();
  const body = useRef<HTMLDivElement>(null);
  const close = () => {
    if (!isCloseDisabled) onClose();
  };
  return (
    <Dialog open onOpenChange={(open) => !open && close()}>
      <ChromeDialogContent
        title={title}
        hideClose
        ref={body}
        // Doesn't focus the first button, to avoid triggering it by accident.
        onOpenAutoFocus={(event) => {
          if (body.current?.querySelector('[data-autofocus]')) return;
          event.preventDefault();
          body.current?.focus();
        }}
        {...(header.description ? {} : { 'aria-describedby': undefined })}
      >
        <ChromeDialogHeader title={heading} tone={tone} {...header} />
        {children}
        {error && <ErrorLine className="justify-center">{error}</ErrorLine>}
        <ChromeDialogFooter>
          <Button variant="ghost" disabled={isCloseDisabled} onClick={close}>
            {formatMessage(isDone ? COMMON_MESSAGES.close : COMMON_MESSAGES.cancel)}
          </Button>
          <Button
            variant={tone === 'primary' ? 'primary' : 'destructive'}
            busy={isRunning}
            disabled={isConfirmDisabled}
            onClick={onConfirm}
          >
            {confirmLabel}
          </Button>
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}
