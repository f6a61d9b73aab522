import { Check, ChevronRight } from 'lucide-react';
import type * as MenuPrimitive from 'radix-ui/dropdown-menu';
import { useRef, type ComponentProps } from 'react';
import { cn } from '../cn.ts';
import { floatingVars, MENU_EDGE_PX, menuClass, menuLabelClass, menuRowClass, type MenuRowLook } from './menu-look.ts';
import { usePortalContainer } from '../overlays/portal-container.ts';

type Primitives = Pick<
  typeof MenuPrimitive,
  | 'CheckboxItem'
  | 'Item'
  | 'ItemIndicator'
  | 'Label'
  | 'Portal'
  | 'RadioItem'
  | 'Separator'
  | 'SubContent'
  | 'SubTrigger'
>;

/** Creates the components for menu content. Dropdown and context menus look the same. */
export function createMenuParts(menu: Primitives, name: 'context-menu' | 'dropdown-menu') {
  function SubContent({ className, style, ...props }: ComponentProps<typeof MenuPrimitive.SubContent>) {
    const container = usePortalContainer();
    const localRef = useRef<HTMLDivElement>(null);
    /**
     * Escape closes one submenu at a time, whereas the primitive would close all of them. Its key for returning to the
     * parent item is the left arrow.
     */
    const goBack = (event: KeyboardEvent) => {
      const { target } = event;
      // The submenu may have been opened by mouse while the focus is elsewhere.
      if (!(target instanceof Element) || !localRef.current?.contains(target)) return;
      event.preventDefault();
      target.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft', bubbles: true }));
    };
    return (
      <menu.Portal container={container}>
        <menu.SubContent
          ref={localRef}
          collisionPadding={MENU_EDGE_PX}
          className={menuClass(cn('max-w-(--available-width)', className))}
          style={{ ...floatingVars(name), ...style }}
          onEscapeKeyDown={goBack}
          {...props}
        />
      </menu.Portal>
    );
  }

  function Item({ inset, destructive, className, ...props }: ComponentProps<typeof MenuPrimitive.Item> & MenuRowLook) {
    return <menu.Item className={menuRowClass({ inset, destructive }, className)} {...props} />;
  }

  function CheckboxItem({ className, children, ...props }: ComponentProps<typeof MenuPrimitive.CheckboxItem>) {
    return (
      <menu.CheckboxItem className={menuRowClass({}, className)} {...props}>
        {children}
        <menu.ItemIndicator className="ms-auto ps-2">
          <Check className="size-4" />
        </menu.ItemIndicator>
      </menu.CheckboxItem>
    );
  }

  function RadioItem({ className, children, ...props }: ComponentProps<typeof MenuPrimitive.RadioItem>) {
    return (
      <menu.RadioItem className={menuRowClass({}, className)} {...props}>
        {children}
        <menu.ItemIndicator className="ms-auto ps-2">
          <span className="block size-2 rounded-full bg-current" />
        </menu.ItemIndicator>
      </menu.RadioItem>
    );
  }

  function SubTrigger({
    inset,
    className,
    children,
    ...props
  }: ComponentProps<typeof MenuPrimitive.SubTrigger> & MenuRowLook) {
    return (
      <menu.SubTrigger className={menuRowClass({ inset }, className)} {...props}>
        {children}
        <ChevronRight className="ms-auto size-3.5! stroke-2" />
      </menu.SubTrigger>
    );
  }

  function Label({ inset, className, ...props }: ComponentProps<typeof MenuPrimitive.Label> & MenuRowLook) {
    return <menu.Label className={menuLabelClass(inset, className)} {...props} />;
  }

  function Separator({ className, ...props }: ComponentProps<typeof MenuPrimitive.Separator>) {
    return <menu.Separator className={cn('menu-line', className)} {...props} />;
  }

  return { CheckboxItem, Item, Label, RadioItem, Separator, SubContent, SubTrigger };
}
