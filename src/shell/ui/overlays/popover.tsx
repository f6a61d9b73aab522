import * as PopoverPrimitive from 'radix-ui/popover';
import type { ComponentProps } from 'react';
import { useBackClosableState } from '../../gestures/use-back-closable-state.ts';
import { useIsCoarsePointer } from '../../gestures/use-media-query.ts';
import { leaveFocusTo } from '../focus/focus-return.ts';
import { floatingVars, menuClass } from '../menus/menu-look.ts';
import { usePortalContainer } from './portal-container.ts';

const EDGE_PX = 16;

/** Back closes the popover. On touch screens it is modal by default, so that a tap beside it does nothing but close it. */
export function Popover({
  open,
  defaultOpen,
  onOpenChange,
  modal,
  ...props
}: ComponentProps<typeof PopoverPrimitive.Root>) {
  const isTouch = useIsCoarsePointer();
  const state = useBackClosableState({ open, defaultOpen, onOpenChange });
  return <PopoverPrimitive.Root modal={modal ?? isTouch} {...props} {...state} />;
}

export { Trigger as PopoverTrigger, Anchor as PopoverAnchor, Close as PopoverClose } from 'radix-ui/popover';

/** If the popover opens a dialog and closes, the dialog returns the focus to the popover's trigger. */
function nameHeir(content: HTMLElement | null): void {
  const trigger = content && document.querySelector<HTMLElement>(`[aria-controls="${content.id}"]`);
  if (trigger) leaveFocusTo(content, trigger);
}

/** Needs an `aria-label`, or `aria-labelledby` if it has a title. */
export function PopoverContent({ className, style, ...props }: ComponentProps<typeof PopoverPrimitive.Content>) {
  const container = usePortalContainer();
  return (
    <PopoverPrimitive.Portal container={container}>
      <PopoverPrimitive.Content
        ref={nameHeir}
        sideOffset={4}
        collisionPadding={EDGE_PX}
        className={menuClass(className)}
        style={{ ...floatingVars('popover'), ...style }}
        {...props}
      />
    </PopoverPrimitive.Portal>
  );
}
