import * as MenuPrimitive from 'radix-ui/dropdown-menu';
import { useLayoutEffect, useRef, useState, type ComponentProps, type FocusEvent } from 'react';
import { swallowTapOutside } from '../../gestures/swallow-tap-outside.ts';
import { useMediaQuery } from '../../gestures/use-media-query.ts';
import { DropdownMenu } from './dropdown-menu.tsx';
import { noteLender, returnFocus } from '../focus/focus-return.ts';
import { floatingVars, MENU_EDGE_PX, menuClass } from './menu-look.ts';
import type { PointMenuState } from './point-menu.tsx';

export interface PointMenuProps extends ComponentProps<typeof MenuPrimitive.Content> {
  readonly menu: Pick<PointMenuState, 'open' | 'point' | 'setOpen'>;
}

export function PointMenuView({
  menu: { open, point, setOpen },
  collisionPadding = MENU_EDGE_PX,
  className,
  style,
  onCloseAutoFocus,
  ...props
}: PointMenuProps) {
  const [padding, setPadding] = useState(collisionPadding);
  // The padding can change while the menu fades out, which must not move it.
  if (open && padding !== collisionPadding) setPadding(collisionPadding);

  const isNarrow = useMediaQuery('(max-width: 599px)');
  const focusedBefore = useRef<Element | null>(null);
  const isOpenedByKey = useRef(false);
  useLayoutEffect(() => {
    if (!open) return;
    focusedBefore.current = document.activeElement;
    // Text fields always match `:focus-visible`, so they say nothing about keyboard use.
    isOpenedByKey.current = document.activeElement?.matches(':focus-visible:not(input, textarea)') ?? false;
    noteLender(document.activeElement);
  }, [open]);
  const giveFocusBack = (event: Event) => {
    onCloseAutoFocus?.(event);
    noteLender(null);
    if (!event.defaultPrevented) returnFocus(focusedBefore.current);
    event.preventDefault();
  };

  /** The primitive does this as well, but not on first opening, because it only detects keyboard use once mounted. */
  const goToFirstItem = ({ currentTarget }: FocusEvent) => {
    if (!isOpenedByKey.current) return;
    isOpenedByKey.current = false;
    currentTarget.querySelector<HTMLElement>('[role^=menuitem]:not([data-disabled])')?.focus({ preventScroll: true });
  };

  if (!point) return null;
  return (
    <DropdownMenu open={open} onOpenChange={setOpen}>
      <MenuPrimitive.Trigger asChild>
        <span aria-hidden className="pointer-events-none fixed size-0" style={{ left: point.x, top: point.y }} />
      </MenuPrimitive.Trigger>
      <MenuPrimitive.Portal>
        <MenuPrimitive.Content
          // In the middle of a phone's screen there is no room beside the finger.
          side={isNarrow ? 'bottom' : 'right'}
          align="start"
          sideOffset={2}
          collisionPadding={padding}
          className={menuClass(className)}
          style={{ ...floatingVars('dropdown-menu'), ...style }}
          onCloseAutoFocus={giveFocusBack}
          onFocus={goToFirstItem}
          onPointerDownOutside={swallowTapOutside}
          {...props}
        />
      </MenuPrimitive.Portal>
    </DropdownMenu>
  );
}
