import type { ComponentProps } from 'react';
import { Drawer as DrawerPrimitive } from 'vaul';
import { useBackClosableState } from '../../gestures/use-back-closable-state.ts';
import { cn } from '../cn.ts';
import { useFocusReturn } from '../focus/focus-return.ts';
import { InsideDialogContext, usePortalContainer } from './portal-container.ts';

interface DrawerProps {
  readonly open?: boolean;
  readonly onOpenChange?: (open: boolean) => void;
  readonly children: ComponentProps<typeof DrawerPrimitive.Root>['children'];
}

/** A sheet that opens from the bottom and can be dragged down to close. Can also be closed by Back. */
export function Drawer({ open, onOpenChange, children }: DrawerProps) {
  const state = useBackClosableState({ open, onOpenChange });
  return <DrawerPrimitive.Root {...state}>{children}</DrawerPrimitive.Root>;
}

export const DrawerTrigger = DrawerPrimitive.Trigger;

export interface DrawerContentProps extends ComponentProps<typeof DrawerPrimitive.Content> {
  /** The accessible name. */
  readonly title: string;
}

export function DrawerContent({ title, className, children, onClick, ...props }: DrawerContentProps) {
  const container = usePortalContainer();
  return (
    <DrawerPrimitive.Portal container={container}>
      <DrawerPrimitive.Overlay className="overlay" />
      <OpenContent
        aria-describedby={undefined}
        className={cn('drawer', className)}
        onClick={(event) => {
          // React events in a portal would bubble to the component that opened the drawer, such as a message.
          event.stopPropagation();
          onClick?.(event);
        }}
        {...props}
      >
        <DrawerPrimitive.Title className="sr-only">{title}</DrawerPrimitive.Title>
        <span aria-hidden className="mx-auto my-2 h-1 w-10 flex-none rounded-full bg-wash-3" />
        <div className="min-h-0 overflow-y-auto overscroll-contain px-2 pb-2">
          <InsideDialogContext value>{children}</InsideDialogContext>
        </div>
      </OpenContent>
    </DrawerPrimitive.Portal>
  );
}

/** Mounted while the drawer is open. */
function OpenContent({ onCloseAutoFocus, ...props }: ComponentProps<typeof DrawerPrimitive.Content>) {
  return <DrawerPrimitive.Content onCloseAutoFocus={useFocusReturn(onCloseAutoFocus)} {...props} />;
}
