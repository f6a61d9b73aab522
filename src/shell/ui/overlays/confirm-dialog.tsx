import type { ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from './alert-dialog.tsx';
import { Button } from '../inputs/button.tsx';
import { ToneTile, type DialogTone } from './dialog.tsx';
import { ErrorLine } from '../status/error-line.tsx';

export interface ConfirmDialogProps {
  /** Phrased as a question. */
  readonly title: string;
  /** The consequence of confirming, in one sentence. */
  readonly description?: ReactNode;
  /** Names the action: "Delete", not "OK". */
  readonly confirmLabel: string;
  /** Default: "Cancel". */
  readonly cancelLabel?: string;
  readonly icon?: ReactNode;
  readonly tone?: DialogTone;
  /** The action is running. The dialog stays open until its caller removes it. */
  readonly busy?: boolean;
  /** Why the action failed. */
  readonly error?: string | undefined;
  readonly children?: ReactNode;
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

/** Open while mounted, so that an error can still be shown. */
export function ConfirmDialog({
  title,
  description,
  confirmLabel,
  cancelLabel,
  icon,
  tone,
  busy,
  error,
  children,
  onCancel,
  onConfirm,
}: ConfirmDialogProps) {
  const { formatMessage } = useAppIntl();
  return (
    <AlertDialog open onOpenChange={(open) => !open && onCancel()}>
      <AlertDialogContent {...(description ? {} : { 'aria-describedby': undefined })}>
        <AlertDialogHeader>
          {icon && <ToneTile tone={tone}>{icon}</ToneTile>}
          <AlertDialogTitle>{title}</AlertDialogTitle>
          {description && <AlertDialogDescription>{description}</AlertDialogDescription>}
        </AlertDialogHeader>
        {children}
        {error && <ErrorLine>{error}</ErrorLine>}
        <AlertDialogFooter>
          <AlertDialogCancel>{cancelLabel ?? formatMessage(COMMON_MESSAGES.cancel)}</AlertDialogCancel>
          <Button variant={tone === 'destructive' ? 'destructive' : 'primary'} busy={busy} onClick={onConfirm}>
            {confirmLabel}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
