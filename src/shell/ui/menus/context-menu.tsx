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
import { useAndroidBack } from '../../gestures/back-stack.ts';
import { swallowTapOutside } from '../../gestures/swallow-tap-outside.ts';
import { createLongPressGate, type LongPressGate } from './long-press-gate.ts';
import { floatingVars, MENU_EDGE_PX, menuClass } from './menu-look.ts';
import { createMenuParts } from './menu-parts.tsx';
import { usePortalContainer } from '../overlays/portal-container.ts';

export { Sub as ContextMenuSub, RadioGroup as ContextMenuRadioGroup } from 'radix-ui/context-menu';

const GateContext = createContext<{ gate: LongPressGate; open: () => void } | undefined>(undefined);

export interface ContextMenuProps extends Omit<ComponentProps<typeof MenuPrimitive.Root>, 'open'> {}

/**
 * Opens immediately on right click, and on touch screens after a long press. Lists with many rows share one `PointMenu`
 * instead.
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
        onPointerDownOutside={swallowTapOutside}
        {...props}
      />
    </MenuPrimitive.Portal>
  );
}

export const {
  CheckboxItem: ContextMenuCheckboxItem,
  Item: ContextMenuItem,
  Label: ContextMenuLabel,
  RadioItem: ContextMenuRadioItem,
  Separator: ContextMenuSeparator,
  SubContent: ContextMenuSubContent,
  SubTrigger: ContextMenuSubTrigger,
} = createMenuParts(MenuPrimitive, 'context-menu');
