// Shared styles of dropdown menus, context menus, selects and popovers.
import type { CSSProperties } from 'react';
import { cn } from '../cn.ts';

/** The minimum distance between a menu and the edges of the window, in pixels. */
export const MENU_EDGE_PX = 8;

export const menuClass = (className?: string): string => cn('menu floating cut frame z-260', className);

/** Passes the primitive's measurements to the shared styles. */
export const floatingVars = (primitive: string): CSSProperties =>
  ({
    '--available-height': `var(--radix-${primitive}-content-available-height)`,
    '--available-width': `var(--radix-${primitive}-content-available-width)`,
    '--origin': `var(--radix-${primitive}-content-transform-origin)`,
  }) as CSSProperties;

export interface MenuRowLook {
  /** Indents the row to align with rows that have an icon. */
  readonly inset?: boolean;
  readonly destructive?: boolean;
}

export const menuRowClass = ({ inset, destructive }: MenuRowLook, className?: string): string =>
  cn('menu-row cut', inset && 'ps-8', destructive && 'menu-row-destructive', className);

export const menuLabelClass = (inset = false, className?: string): string =>
  cn('px-2 py-1.5 text-sm font-semibold', inset && 'ps-8', className);
