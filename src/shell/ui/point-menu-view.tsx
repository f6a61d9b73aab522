import * as MenuPrimitive from 'radix-ui/dropdown-menu';
import { useLayoutEffect, useRef, useState, type ComponentProps } from 'react';
import { DropdownMenu } from './dropdown-menu.tsx';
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
  // What the menu keeps clear of may change while it fades; it must not jump then.
  if (open && padding !== collisionPadding) setPadding(collisionPadding);

  const focusedBefore = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (open) focusedBefore.current = document.activeElement;
  }, [open]);
  const giveFocusBack = (event: Event) => {
    onCloseAutoFocus?.(event);
    const before = focusedBefore.current;
    // Whatever was chosen may have taken the focus. A finger never had it, and a text field would bring up the keyboard.
    const free = document.activeElement === document.body && matchMedia('(pointer: fine)').matches;
    if (!event.defaultPrevented && free && before instanceof HTMLElement) before.focus({ preventScroll: true });
    event.preventDefault();
  };

  if (!point) return null;
  return (
    <DropdownMenu open={open} onOpenChange={setOpen}>
      <MenuPrimitive.Trigger asChild>
        <span aria-hidden className="pointer-events-none fixed size-0" style={{ left: point.x, top: point.y }} />
      </MenuPrimitive.Trigger>
      <MenuPrimitive.Portal>
        <MenuPrimitive.Content
          side="right"
          align="start"
          sideOffset={2}
          collisionPadding={padding}
          className={menuClass(className)}
          style={{ ...floatingVars('dropdown-menu'), ...style }}
          onCloseAutoFocus={giveFocusBack}
          {...props}
        />
      </MenuPrimitive.Portal>
    </DropdownMenu>
  );
}
