// Dropdown menus, context menus, selects and popovers look alike.
import type { CSSProperties } from 'react';
import { cn } from '../cn.ts';

/** Pixels that a menu keeps from the edges of the window. */
export const MENU_EDGE_PX = 8;

export const menuClass = (className?: string): string => cn('menu floating cut frame z-260', className);

/** Hands what the primitive measures to the shared styles. */
export const floatingVars = (primitive: string): CSSProperties =>
  ({
    '--available-height': `var(--radix-${primitive}-content-available-height)`,
    '--available-width': `var(--radix-${primitive}-content-available-width)`,
    '--origin': `var(--radix-${primitive}-content-transform-origin)`,
  }) as CSSProperties;

export interface MenuRowLook {
  /** Keeps the place of an icon that other rows have. */
  readonly inset?: boolean;
  readonly destructive?: boolean;
}

export const menuRowClass = ({ inset, destructive }: MenuRowLook, className?: string): string =>
  cn('menu-row cut', inset && 'ps-8', destructive && 'menu-row-destructive', className);

export const menuLabelClass = (inset = false, className?: string): string =>
  cn('px-2 py-1.5 text-sm font-semibold', inset && 'ps-8', className);
