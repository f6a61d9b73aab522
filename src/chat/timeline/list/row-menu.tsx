import { createContext, useRef, useState, type MouseEvent, type ReactNode } from 'react';
import { PointMenu, useContextMenuState } from '#src/shell/ui/menus/point-menu.tsx';

export interface RowMenu {
  /** `DropdownMenuItem`s and their like. */
  readonly items: ReactNode;
  /** Says when the row should look as if it were being acted on. */
  readonly onOpenChange?: ((open: boolean) => void) | undefined;
}

export type OpenRowMenu = (event: MouseEvent, menu: RowMenu) => void;

/** Opens a row's context menu where the pointer is. Outside a timeline there is none, and the browser shows its own. */
export const RowMenuContext = createContext<OpenRowMenu | undefined>(undefined);

/** The one context menu of all rows inside: a menu for each would cost more than the messages. */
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
