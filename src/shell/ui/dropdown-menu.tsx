import { Check, ChevronRight } from 'lucide-react';
import * as MenuPrimitive from 'radix-ui/dropdown-menu';
import type { ComponentProps } from 'react';
import { useBackClosableState } from '../gestures/back-stack.ts';
import { cn } from './cn.ts';
import { floatingVars, MENU_EDGE_PX, menuClass, menuLabelClass, menuRowClass, type MenuRowLook } from './menu-look.ts';
import { usePortalContainer } from './portal-container.ts';

export {
  Trigger as DropdownMenuTrigger,
  Portal as DropdownMenuPortal,
  Sub as DropdownMenuSub,
  Group as DropdownMenuGroup,
  RadioGroup as DropdownMenuRadioGroup,
} from 'radix-ui/dropdown-menu';

/** Back closes it. */
export function DropdownMenu({ open, defaultOpen, onOpenChange, ...props }: ComponentProps<typeof MenuPrimitive.Root>) {
  const state = useBackClosableState({ open, defaultOpen, onOpenChange });
  return <MenuPrimitive.Root {...props} {...state} />;
}
DropdownMenu.displayName = 'DropdownMenu';

export interface DropdownMenuContentProps extends ComponentProps<typeof MenuPrimitive.Content> {
  readonly portalContainer?: HTMLElement | null;
}

export function DropdownMenuContent({ portalContainer, className, style, ...props }: DropdownMenuContentProps) {
  const container = usePortalContainer();
  return (
    <MenuPrimitive.Portal container={portalContainer ?? container}>
      <MenuPrimitive.Content
        sideOffset={4}
        collisionPadding={MENU_EDGE_PX}
        className={menuClass(className)}
        style={{ ...floatingVars('dropdown-menu'), ...style }}
        {...props}
      />
    </MenuPrimitive.Portal>
  );
}

export function DropdownMenuSubContent({
  className,
  style,
  ...props
}: ComponentProps<typeof MenuPrimitive.SubContent>) {
  const container = usePortalContainer();
  return (
    <MenuPrimitive.Portal container={container}>
      <MenuPrimitive.SubContent
        collisionPadding={MENU_EDGE_PX}
        className={menuClass(cn('max-w-(--available-width)', className))}
        style={{ ...floatingVars('dropdown-menu'), ...style }}
        {...props}
      />
    </MenuPrimitive.Portal>
  );
}

export function DropdownMenuItem({
  inset,
  destructive,
  className,
  ...props
}: ComponentProps<typeof MenuPrimitive.Item> & MenuRowLook) {
  return <MenuPrimitive.Item className={menuRowClass({ inset, destructive }, className)} {...props} />;
}

export function DropdownMenuCheckboxItem({
  className,
  children,
  ...props
}: ComponentProps<typeof MenuPrimitive.CheckboxItem>) {
  return (
    <MenuPrimitive.CheckboxItem className={menuRowClass({}, className)} {...props}>
      {children}
      <MenuPrimitive.ItemIndicator className="ms-auto ps-2">
        <Check className="size-4" />
      </MenuPrimitive.ItemIndicator>
    </MenuPrimitive.CheckboxItem>
  );
}

export function DropdownMenuRadioItem({
  className,
  children,
  ...props
}: ComponentProps<typeof MenuPrimitive.RadioItem>) {
  return (
    <MenuPrimitive.RadioItem className={menuRowClass({}, className)} {...props}>
      {children}
      <MenuPrimitive.ItemIndicator className="ms-auto ps-2">
        <span className="block size-2 rounded-full bg-current" />
      </MenuPrimitive.ItemIndicator>
    </MenuPrimitive.RadioItem>
  );
}

export function DropdownMenuSubTrigger({
  inset,
  className,
  children,
  ...props
}: ComponentProps<typeof MenuPrimitive.SubTrigger> & MenuRowLook) {
  return (
    <MenuPrimitive.SubTrigger className={menuRowClass({ inset }, className)} {...props}>
      {children}
      <ChevronRight className="ms-auto size-3.5! stroke-2" />
    </MenuPrimitive.SubTrigger>
  );
}

export function DropdownMenuLabel({
  inset,
  className,
  ...props
}: ComponentProps<typeof MenuPrimitive.Label> & MenuRowLook) {
  return <MenuPrimitive.Label className={menuLabelClass(inset, className)} {...props} />;
}

export function DropdownMenuSeparator({ className, ...props }: ComponentProps<typeof MenuPrimitive.Separator>) {
  return <MenuPrimitive.Separator className={cn('menu-line', className)} {...props} />;
}
