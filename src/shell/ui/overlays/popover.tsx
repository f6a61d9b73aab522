import * as PopoverPrimitive from 'radix-ui/popover';
import type { ComponentProps } from 'react';
import { useBackClosableState } from '../../gestures/back-stack.ts';
import { leaveFocusTo } from '../focus/focus-return.ts';
import { floatingVars, menuClass } from '../menus/menu-look.ts';
import { usePortalContainer } from './portal-container.ts';

const EDGE_PX = 16;

/** Back closes it. */
export function Popover({ open, defaultOpen, onOpenChange, ...props }: ComponentProps<typeof PopoverPrimitive.Root>) {
  const state = useBackClosableState({ open, defaultOpen, onOpenChange });
  return <PopoverPrimitive.Root {...props} {...state} />;
}

export { Trigger as PopoverTrigger, Anchor as PopoverAnchor, Close as PopoverClose } from 'radix-ui/popover';

/** A dialog that it leads to gives the focus back when the popover is gone. */
function nameHeir(content: HTMLElement | null): void {
  const trigger = content && document.querySelector<HTMLElement>(`[aria-controls="${content.id}"]`);
  if (trigger) leaveFocusTo(content, trigger);
}

/** Give it an `aria-label`, or `aria-labelledby` when it has a title. */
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
