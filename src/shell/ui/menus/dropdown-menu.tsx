import * as MenuPrimitive from 'radix-ui/dropdown-menu';
import { createContext, useContext, useRef, type ComponentProps } from 'react';
import { swallowTapOutside } from '../../gestures/swallow-tap-outside.ts';
import { useBackClosableState } from '../../gestures/use-back-closable-state.ts';
import { returnFocus } from '../focus/focus-return.ts';
import { floatingVars, MENU_EDGE_PX, menuClass } from './menu-look.ts';
import { createMenuParts } from './menu-parts.tsx';
import { usePortalContainer } from '../overlays/portal-container.ts';

export {
  Sub as DropdownMenuSub,
  Group as DropdownMenuGroup,
  RadioGroup as DropdownMenuRadioGroup,
} from 'radix-ui/dropdown-menu';

const ToggleContext = createContext(() => {});

/** Can be closed by Back. */
export function DropdownMenu({ open, defaultOpen, onOpenChange, ...props }: ComponentProps<typeof MenuPrimitive.Root>) {
  const state = useBackClosableState({ open, defaultOpen, onOpenChange });
  return (
    <ToggleContext value={() => state.onOpenChange(!state.open)}>
      <MenuPrimitive.Root {...props} {...state} />
    </ToggleContext>
  );
}
DropdownMenu.displayName = 'DropdownMenu';

/** A mouse opens the menu when it is pressed; a finger only when it lifts, because it could be about to scroll. */
export function DropdownMenuTrigger({
  onClick,
  onPointerDown,
  ...props
}: ComponentProps<typeof MenuPrimitive.Trigger>) {
  const toggle = useContext(ToggleContext);
  const isTouched = useRef(false);
  return (
    <MenuPrimitive.Trigger
      {...props}
      onPointerDown={(event) => {
        onPointerDown?.(event);
        isTouched.current = event.pointerType !== 'mouse';
        if (isTouched.current) event.preventDefault(); // Otherwise, the primitive opens the menu.
      }}
      onClick={(event) => {
        onClick?.(event);
        if (isTouched.current) toggle();
        isTouched.current = false;
      }}
    />
  );
}

export function DropdownMenuContent({
  className,
  style,
  onCloseAutoFocus,
  ...props
}: ComponentProps<typeof MenuPrimitive.Content>) {
  const container = usePortalContainer();
  const trigger = useRef<Element>(null);
  const noteTrigger = (menu: Element | null) => {
    const found = document.getElementById(menu?.getAttribute('aria-labelledby') ?? '');
    if (found) trigger.current = found;
  };
  /** The chosen item may have removed the trigger, to which alone the primitive would return the focus. */
  const giveFocusBack = (event: Event) => {
    onCloseAutoFocus?.(event);
    if (!event.defaultPrevented && trigger.current?.isConnected === false) returnFocus(trigger.current);
  };
  return (
    <MenuPrimitive.Portal container={container}>
      <MenuPrimitive.Content
        ref={noteTrigger}
        sideOffset={4}
        collisionPadding={MENU_EDGE_PX}
        className={menuClass(className)}
        style={{ ...floatingVars('dropdown-menu'), ...style }}
        onCloseAutoFocus={giveFocusBack}
        onPointerDownOutside={swallowTapOutside}
        {...props}
      />
    </MenuPrimitive.Portal>
  );
}

export const {
  CheckboxItem: DropdownMenuCheckboxItem,
  Item: DropdownMenuItem,
  Label: DropdownMenuLabel,
  RadioItem: DropdownMenuRadioItem,
  Separator: DropdownMenuSeparator,
  SubContent: DropdownMenuSubContent,
  SubTrigger: DropdownMenuSubTrigger,
} = createMenuParts(MenuPrimitive, 'dropdown-menu');
