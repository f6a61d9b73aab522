import { Check, ChevronDown, ChevronUp } from 'lucide-react';
import * as SelectPrimitive from 'radix-ui/select';
import type { ComponentProps } from 'react';
import { swallowTapOutside } from '../../gestures/swallow-tap-outside.ts';
import { useBackClosableState } from '../../gestures/use-back-closable-state.ts';
import { cn } from '../cn.ts';
import { floatingVars, MENU_EDGE_PX, menuClass, menuLabelClass, menuRowClass } from '../menus/menu-look.ts';
import { usePortalContainer } from '../overlays/portal-container.ts';

export { Group as SelectGroup, Value as SelectValue } from 'radix-ui/select';

/** Can be closed by Back. */
export function Select({ open, defaultOpen, onOpenChange, ...props }: ComponentProps<typeof SelectPrimitive.Root>) {
  const state = useBackClosableState({ open, defaultOpen, onOpenChange });
  return <SelectPrimitive.Root {...props} {...state} />;
}

export function SelectTrigger({ className, children, ...props }: ComponentProps<typeof SelectPrimitive.Trigger>) {
  return (
    <SelectPrimitive.Trigger
      className={cn('field justify-between gap-2 ps-3 pe-2.5 text-start [&>span]:truncate', className)}
      {...props}
    >
      {children}
      <SelectPrimitive.Icon asChild>
        <ChevronDown className="size-4 text-muted-foreground" />
      </SelectPrimitive.Icon>
    </SelectPrimitive.Trigger>
  );
}

export function SelectContent({
  position = 'popper',
  className,
  style,
  children,
  ...props
}: ComponentProps<typeof SelectPrimitive.Content>) {
  const container = usePortalContainer();
  return (
    <SelectPrimitive.Portal container={container}>
      <SelectPrimitive.Content
        {...{ position }}
        sideOffset={4}
        collisionPadding={MENU_EDGE_PX}
        className={cn(
          menuClass('z-270! max-h-[min(24rem,var(--available-height))]'),
          position === 'popper' && 'min-w-[max(8rem,var(--radix-select-trigger-width))]',
          className,
        )}
        style={{ ...floatingVars('select'), ...style }}
        onPointerDownOutside={swallowTapOutside}
        {...props}
      >
        <SelectPrimitive.ScrollUpButton className="grid h-6 place-items-center">
          <ChevronUp className="size-3.5 stroke-2" />
        </SelectPrimitive.ScrollUpButton>
        <SelectPrimitive.Viewport>{children}</SelectPrimitive.Viewport>
        <SelectPrimitive.ScrollDownButton className="grid h-6 place-items-center">
          <ChevronDown className="size-3.5 stroke-2" />
        </SelectPrimitive.ScrollDownButton>
      </SelectPrimitive.Content>
    </SelectPrimitive.Portal>
  );
}

export function SelectItem({ className, children, ...props }: ComponentProps<typeof SelectPrimitive.Item>) {
  return (
    <SelectPrimitive.Item className={menuRowClass({ inset: true }, cn('relative', className))} {...props}>
      <SelectPrimitive.ItemIndicator className="absolute start-2">
        <Check className="size-4" />
      </SelectPrimitive.ItemIndicator>
      <SelectPrimitive.ItemText>{children}</SelectPrimitive.ItemText>
    </SelectPrimitive.Item>
  );
}

export function SelectLabel({ className, ...props }: ComponentProps<typeof SelectPrimitive.Label>) {
  return <SelectPrimitive.Label className={menuLabelClass(false, className)} {...props} />;
}

export function SelectSeparator({ className, ...props }: ComponentProps<typeof SelectPrimitive.Separator>) {
  return <SelectPrimitive.Separator className={cn('menu-line', className)} {...props} />;
}
