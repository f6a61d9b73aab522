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

export interface ActionDialogProps extends Pick<ChromeDialogHeaderProps, 'icon' | 'tone' | 'description'> {
  /** What readers hear; the heading is what people see. */
  readonly title: string;
  readonly heading: string;
  readonly children?: ReactNode;
  readonly error?: string | undefined;
  readonly confirmLabel: string;
  readonly isRunning: boolean;
  readonly isConfirmDisabled?: boolean;
  /** Something has begun that goes on without the dialog, or has ended, so there is nothing left to cancel. */
  readonly isOver?: boolean;
  readonly isCloseDisabled?: boolean;
  readonly onClose: () => void;
  readonly onConfirm: () => void;
}

/** What staff do to members: asked first, followed while it happens. Open as long as it is rendered. */
export function ActionDialog({
  children,
  confirmLabel,
  error,
  heading,
  isCloseDisabled = false,
  isConfirmDisabled = false,
  isOver = false,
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
        // The first button would be a slip of the finger away.
        onOpenAutoFocus={(event) => {
          if (body.current?.querySelector('[data-autofocus]')) return;
          event.preventDefault();
          body.current?.focus();
        }}
        {...(header.description ? {} : { 'aria-describedby': undefined })}
      >
        <ChromeDialogHeader title={heading} tone={tone} {...header} />
        {children}
        {error && (
          <p role="alert" className="text-center text-sm text-destructive">
            {error}
          </p>
        )}
        <ChromeDialogFooter>
          <Button variant="ghost" disabled={isCloseDisabled} onClick={close}>
            {formatMessage(isOver ? COMMON_MESSAGES.close : COMMON_MESSAGES.cancel)}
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
