import { X } from 'lucide-react';
import * as DialogPrimitive from 'radix-ui/dialog';
import {
  createContext,
  useContext,
  useEffect,
  useRef,
  type ComponentProps,
  type CSSProperties,
  type ReactNode,
  type RefObject,
} from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useBackClosableState } from '../../gestures/use-back-closable-state.ts';
import { cn } from '../cn.ts';
import { useFocusReturn } from '../focus/focus-return.ts';
import { IconButton } from '../inputs/icon-button.tsx';
import { askBeforeLeaving } from './ask-before-leaving.ts';
import { InsideDialogContext, usePortalContainer } from './portal-container.ts';

/** Whether the open dialog holds typed text that only its buttons may discard. */
const KeptTextContext = createContext<RefObject<boolean>>({ current: false });

/** Can be closed by Back. */
export function Dialog({ open, defaultOpen, onOpenChange, ...props }: ComponentProps<typeof DialogPrimitive.Root>) {
  const keptTextRef = useRef(false);
  const state = useBackClosableState({ open, defaultOpen, onOpenChange }, () => keptTextRef.current);
  return (
    <KeptTextContext value={keptTextRef}>
      <DialogPrimitive.Root {...props} {...state} />
    </KeptTextContext>
  );
}

export { Trigger as DialogTrigger, Close as DialogClose } from 'radix-ui/dialog';

function DialogOverlay({ className, ...props }: ComponentProps<typeof DialogPrimitive.Overlay>) {
  return <DialogPrimitive.Overlay className={cn('overlay', className)} {...props} />;
}

export interface DialogContentProps extends ComponentProps<typeof DialogPrimitive.Content> {
  readonly hideClose?: boolean;
  readonly portalContainer?: HTMLElement | null;
  /** Once something was typed, neither Escape, Back nor a click beside the dialog closes it. */
  readonly keepsTyped?: boolean;
}

/** Must contain a `DialogTitle`, which is its accessible name. */
export function DialogContent({ className, hideClose, children, ...props }: DialogContentProps) {
  return (
    <DialogFrame className={cn('dialog-panel cut-lg frame', className)} {...props}>
      {children}
      {!hideClose && <DialogCloseButton />}
    </DialogFrame>
  );
}

export interface ChromeDialogContentProps extends DialogContentProps {
  /** Only for screen readers. The visible title is in the header. */
  readonly title: string;
  readonly contentClassName?: string;
}

/** The usual dialog for prompts: a `ChromeDialogHeader`, content and a `ChromeDialogFooter`. */
export function ChromeDialogContent({
  title,
  hideClose,
  className,
  contentClassName,
  children,
  ...props
}: ChromeDialogContentProps) {
  return (
    <DialogFrame className={cn('dialog-small', className)} {...props}>
      <DialogPrimitive.Title asChild>
        <span className="sr-only">{title}</span>
      </DialogPrimitive.Title>
      <div className={cn('dialog-panel cut-lg frame relative', contentClassName)}>
        {children}
        {!hideClose && <DialogCloseButton />}
      </div>
    </DialogFrame>
  );
}

function DialogFrame({
  portalContainer,
  className,
  onInteractOutside,
  children,
  ...props
}: Omit<DialogContentProps, 'hideClose'>) {
  const container = usePortalContainer();
  const interactOutside: typeof onInteractOutside = (event) => {
    // Using a toast, which floats above everything, must not close the dialog.
    if (event.target instanceof Element && event.target.closest('[data-sonner-toaster]')) event.preventDefault();
    onInteractOutside?.(event);
  };
  return (
    <DialogPrimitive.Portal container={portalContainer ?? container}>
      <DialogOverlay />
      <OpenContent className={cn('dialog', className)} onInteractOutside={interactOutside} {...props}>
        <InsideDialogContext value>{children}</InsideDialogContext>
      </OpenContent>
    </DialogPrimitive.Portal>
  );
}

/** Mounted while the dialog is open. */
function OpenContent({
  keepsTyped = false,
  onCloseAutoFocus,
  onEscapeKeyDown,
  onInteractOutside,
  ...props
}: Omit<DialogContentProps, 'hideClose' | 'portalContainer'>) {
  const keptTextRef = useContext(KeptTextContext);
  useEffect(() => {
    const stopAsking = askBeforeLeaving(() => keptTextRef.current);
    return () => {
      stopAsking();
      keptTextRef.current = false;
    };
  }, [keptTextRef]);
  const stay = (event: Event) => keptTextRef.current && event.preventDefault();
  return (
    <DialogPrimitive.Content
      onCloseAutoFocus={useFocusReturn(onCloseAutoFocus)}
      onInput={() => {
        keptTextRef.current = keepsTyped;
      }}
      onEscapeKeyDown={(event) => {
        stay(event);
        onEscapeKeyDown?.(event);
      }}
      onInteractOutside={(event) => {
        stay(event);
        onInteractOutside?.(event);
      }}
      {...props}
    />
  );
}

function DialogCloseButton() {
  const { formatMessage } = useAppIntl();
  return (
    <DialogPrimitive.Close asChild>
      <IconButton label={formatMessage(COMMON_MESSAGES.close)} className="dialog-close">
        <X />
      </IconButton>
    </DialogPrimitive.Close>
  );
}

export type DialogTone = 'primary' | 'destructive' | 'warning';

export interface ChromeDialogHeaderProps {
  readonly icon: ReactNode;
  readonly title: ReactNode;
  readonly description?: ReactNode;
  readonly tone?: DialogTone;
}

export function ChromeDialogHeader({ icon, title, description, tone }: ChromeDialogHeaderProps) {
  return (
    <div className="dialog-header">
      <ToneTile tone={tone}>{icon}</ToneTile>
      <h2 className="chrome-title">{title}</h2>
      {description && <DialogDescription className="text-balance">{description}</DialogDescription>}
    </div>
  );
}

/** The icon of a dialog, tinted according to its severity. */
export function ToneTile({ tone = 'primary', children }: { readonly tone?: DialogTone; readonly children: ReactNode }) {
  return (
    <span aria-hidden className="tile tile-big cut mb-2.5" style={{ '--tone': `var(--ink-${tone})` } as CSSProperties}>
      {children}
    </span>
  );
}

/** The buttons have equal widths. */
export function ChromeDialogFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('dialog-footer', className)} {...props} />;
}

export function DialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('flex flex-col gap-1 text-center sm:text-start', className)} {...props} />;
}

export function DialogTitle({ className, ...props }: ComponentProps<typeof DialogPrimitive.Title>) {
  return <DialogPrimitive.Title className={cn('text-lg font-semibold', className)} {...props} />;
}

export function DialogDescription({ className, ...props }: ComponentProps<typeof DialogPrimitive.Description>) {
  return <DialogPrimitive.Description className={cn('text-muted-foreground', className)} {...props} />;
}
