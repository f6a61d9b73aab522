import * as AlertDialogPrimitive from 'radix-ui/alert-dialog';
import type { ComponentProps } from 'react';
import { useBackClosableState } from '../../gestures/use-back-closable-state.ts';
import { buttonClass } from '../inputs/button.tsx';
import { cn } from '../cn.ts';
import { useFocusReturn } from '../focus/focus-return.ts';
import { InsideDialogContext, usePortalContainer } from './portal-container.ts';

/** Asks for confirmation of something irreversible. Can be closed by Back. */
export function AlertDialog({
  open,
  defaultOpen,
  onOpenChange,
  ...props
}: ComponentProps<typeof AlertDialogPrimitive.Root>) {
  const state = useBackClosableState({ open, defaultOpen, onOpenChange });
  return <AlertDialogPrimitive.Root {...props} {...state} />;
}

export { Trigger as AlertDialogTrigger } from 'radix-ui/alert-dialog';

export function AlertDialogContent({
  className,
  children,
  ...props
}: ComponentProps<typeof AlertDialogPrimitive.Content>) {
  const container = usePortalContainer();
  return (
    <AlertDialogPrimitive.Portal container={container}>
      <AlertDialogPrimitive.Overlay className="overlay cursor-default" />
      <OpenContent className={cn('dialog dialog-small dialog-panel cut-lg frame', className)} {...props}>
        <InsideDialogContext value>{children}</InsideDialogContext>
      </OpenContent>
    </AlertDialogPrimitive.Portal>
  );
}

/** Mounted while the dialog is open. */
function OpenContent({ onCloseAutoFocus, ...props }: ComponentProps<typeof AlertDialogPrimitive.Content>) {
  return <AlertDialogPrimitive.Content onCloseAutoFocus={useFocusReturn(onCloseAutoFocus)} {...props} />;
}

export function AlertDialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('dialog-header', className)} {...props} />;
}

export function AlertDialogFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('dialog-footer', className)} {...props} />;
}

export function AlertDialogTitle({ className, ...props }: ComponentProps<typeof AlertDialogPrimitive.Title>) {
  return <AlertDialogPrimitive.Title className={cn('chrome-title', className)} {...props} />;
}

export function AlertDialogDescription({
  className,
  ...props
}: ComponentProps<typeof AlertDialogPrimitive.Description>) {
  return (
    <AlertDialogPrimitive.Description className={cn('text-balance text-muted-foreground', className)} {...props} />
  );
}

export function AlertDialogAction({ className, ...props }: ComponentProps<typeof AlertDialogPrimitive.Action>) {
  return <AlertDialogPrimitive.Action className={cn(buttonClass({ variant: 'primary' }), className)} {...props} />;
}

export function AlertDialogCancel({ className, ...props }: ComponentProps<typeof AlertDialogPrimitive.Cancel>) {
  return <AlertDialogPrimitive.Cancel className={cn(buttonClass({ variant: 'ghost' }), className)} {...props} />;
}

AlertDialog.displayName = 'AlertDialog';
AlertDialogHeader.displayName = 'AlertDialogHeader';
AlertDialogFooter.displayName = 'AlertDialogFooter';
