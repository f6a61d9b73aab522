import { Check, ChevronRight } from 'lucide-react';
import * as MenuPrimitive from 'radix-ui/context-menu';
import {
  createContext,
  useContext,
  useEffect,
  useState,
  type ComponentProps,
  type MouseEvent,
  type PointerEvent,
} from 'react';
import { useAndroidBack } from '../gestures/back-stack.ts';
import { cn } from './cn.ts';
import { createLongPressGate, type LongPressGate } from './long-press-gate.ts';
import { floatingVars, MENU_EDGE_PX, menuClass, menuLabelClass, menuRowClass, type MenuRowLook } from './menu-look.ts';
import { usePortalContainer } from './portal-container.ts';

export {
  Portal as ContextMenuPortal,
  Sub as ContextMenuSub,
  Group as ContextMenuGroup,
  RadioGroup as ContextMenuRadioGroup,
} from 'radix-ui/context-menu';

const GateContext = createContext<{ gate: LongPressGate; open: () => void } | undefined>(undefined);

export interface ContextMenuProps extends Omit<ComponentProps<typeof MenuPrimitive.Root>, 'open'> {}

/**
 * Opens at once by right click, and by a finger that stays still for a moment. Lists with many rows share one
 * `PointMenu` instead.
 */
export function ContextMenu({ onOpenChange, ...props }: ContextMenuProps) {
  const [open, setOpen] = useState(false);
  const [gate] = useState(createLongPressGate);
  const change = (next: boolean) => {
    setOpen(next);
    onOpenChange?.(next);
  };
  useEffect(() => gate.letGo, [gate]);
  useAndroidBack(
    () => {
      change(false);
      return true;
    },
    open,
    'overlay',
  );
  return (
    <GateContext value={{ gate, open: () => change(true) }}>
      <MenuPrimitive.Root {...props} open={open} onOpenChange={(next) => (!next || gate.mayOpen()) && change(next)} />
    </GateContext>
  );
}

export function ContextMenuTrigger({
  onPointerDown,
  onPointerMove,
  onPointerUp,
  onPointerCancel,
  onContextMenu,
  ...props
}: ComponentProps<typeof MenuPrimitive.Trigger>) {
  const root = useContext(GateContext);
  const letGo = (handler: typeof onPointerMove) => (event: PointerEvent<HTMLSpanElement>) => {
    handler?.(event);
    if (event.pointerType !== 'mouse') root?.gate.letGo();
  };
  return (
    <MenuPrimitive.Trigger
      {...props}
      onPointerDown={(event) => {
        onPointerDown?.(event);
        if (event.pointerType !== 'mouse' && !event.defaultPrevented && !props.disabled) root?.gate.press(root.open);
      }}
      onPointerMove={letGo(onPointerMove)}
      onPointerUp={letGo(onPointerUp)}
      onPointerCancel={letGo(onPointerCancel)}
      onContextMenu={(event: MouseEvent<HTMLSpanElement>) => {
        root?.gate.openAtOnce();
        onContextMenu?.(event);
      }}
    />
  );
}

export function ContextMenuContent({ className, style, ...props }: ComponentProps<typeof MenuPrimitive.Content>) {
  const container = usePortalContainer();
  return (
    <MenuPrimitive.Portal container={container}>
      <MenuPrimitive.Content
        collisionPadding={MENU_EDGE_PX}
        className={menuClass(className)}
        style={{ ...floatingVars('context-menu'), ...style }}
        {...props}
      />
    </MenuPrimitive.Portal>
  );
}

export function ContextMenuSubContent({ className, style, ...props }: ComponentProps<typeof MenuPrimitive.SubContent>) {
  const container = usePortalContainer();
  return (
    <MenuPrimitive.Portal container={container}>
      <MenuPrimitive.SubContent
        collisionPadding={MENU_EDGE_PX}
        className={menuClass(cn('max-w-(--available-width)', className))}
        style={{ ...floatingVars('context-menu'), ...style }}
        {...props}
      />
    </MenuPrimitive.Portal>
  );
}

export function ContextMenuItem({
  inset,
  destructive,
  className,
  ...props
}: ComponentProps<typeof MenuPrimitive.Item> & MenuRowLook) {
  return <MenuPrimitive.Item className={menuRowClass({ inset, destructive }, className)} {...props} />;
}

export function ContextMenuCheckboxItem({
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

export function ContextMenuRadioItem({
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

export function ContextMenuSubTrigger({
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

export function ContextMenuLabel({
  inset,
  className,
  ...props
}: ComponentProps<typeof MenuPrimitive.Label> & MenuRowLook) {
  return <MenuPrimitive.Label className={menuLabelClass(inset, className)} {...props} />;
}

export function ContextMenuSeparator({ className, ...props }: ComponentProps<typeof MenuPrimitive.Separator>) {
  return <MenuPrimitive.Separator className={cn('menu-line', className)} {...props} />;
}
