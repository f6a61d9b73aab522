import { createContext, useRef, useState, type MouseEvent, type ReactNode } from 'react';
import { PointMenu, useContextMenuState } from '#src/shell/ui/menus/point-menu.tsx';

export interface RowMenu {
  /** `DropdownMenuItem` and similar elements. */
  readonly items: ReactNode;
  /** Called when the menu opens and closes, so that the row can be highlighted meanwhile. */
  readonly onOpenChange?: ((open: boolean) => void) | undefined;
}

export type OpenRowMenu = (event: MouseEvent, menu: RowMenu) => void;

/** Opens a row's context menu at the pointer. Undefined outside a timeline, where the browser shows its own menu. */
export const RowMenuContext = createContext<OpenRowMenu | undefined>(undefined);

/** One context menu shared by all rows inside: a menu per row would cost more than the messages. */
export function RowMenuProvider({ children }: { readonly children: ReactNode }) {
  const { open, point, setOpen, onContextMenu } = useContextMenuState();
  const [items, setItems] = useState<ReactNode>();
  const shown = useRef<RowMenu>(undefined);
  const openRowMenu: OpenRowMenu = (event, menu) => {
    shown.current?.onOpenChange?.(false);
    shown.current = menu;
    setItems(menu.items);
    onContextMenu(event);
    menu.onOpenChange?.(true);
  };
  const changeOpen = (next: boolean) => {
    setOpen(next);
    shown.current?.onOpenChange?.(next);
  };
  return (
    <RowMenuContext value={openRowMenu}>
      {children}
      <PointMenu menu={{ open, point, setOpen: changeOpen }}>{items}</PointMenu>
    </RowMenuContext>
  );
}
