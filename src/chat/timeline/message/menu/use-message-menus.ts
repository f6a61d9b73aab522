'use no memo';

import { useState, type MouseEvent } from 'react';
import type { MenuAction } from '#src/media/menu/chat-image-menu.ts';
import { contextCopyActions, keepSelectionOnRightClick } from '#src/media/menu/copy-actions.ts';
import type { MenuPoint } from '#src/shell/ui/menus/point-menu.tsx';
import type { ChatMessageProps } from '../types.ts';
import { composerCollisionPadding, useComposerAnchor } from './composer-anchor.ts';

/** A context menu, the picker that follows it, or the sheet of a touch screen. */
export type MenuSurface = 'menu' | 'picker' | 'sheet';

export interface OpenedMenus {
  readonly surface?: MenuSurface | undefined;
  /** Where the menu has opened; it fades there. */
  readonly point?: MenuPoint;
  readonly collisionPadding?: ReturnType<typeof composerCollisionPadding>;
  /** What the content of the message puts on top. */
  readonly staged?: readonly MenuAction[] | undefined;
}

/** Which menu of a message is open. Nothing is known, and nothing mounted, before the first. */
export function useMessageMenus({ event, active = false, onToggleActive }: ChatMessageProps) {
  const [opened, setOpened] = useState<OpenedMenus>();
  const composer = useComposerAnchor();

  const stage = (staged: readonly MenuAction[] | undefined) => setOpened((current) => ({ ...current, staged }));
  return {
    opened,
    stage,
    openSheet: (staged?: readonly MenuAction[]): void => {
      setOpened({ surface: 'sheet', staged });
      if (!active) onToggleActive?.(event.id);
    },
    show: (surface: MenuSurface | undefined): void => {
      setOpened((current) => ({ ...current, surface }));
      if (opened?.surface === 'sheet' && active) onToggleActive?.(event.id);
    },
    /** They can't be shown. */
    forget: (): void => {
      setOpened(undefined);
      if (opened?.surface === 'sheet' && active) onToggleActive?.(event.id);
    },
    /** For the element around the message; media inside it may stage other actions while the click rises. */
    mouseHandlers: {
      onMouseDown: keepSelectionOnRightClick,
      onContextMenuCapture(click: MouseEvent): void {
        if (isOurs(click)) stage(contextCopyActions(click.target, click.currentTarget));
      },
      onContextMenu(click: MouseEvent): void {
        if (!isOurs(click)) return;
        click.preventDefault();
        const point = { x: click.clientX, y: click.clientY };
        const collisionPadding = composerCollisionPadding(composer);
        setOpened((current) => ({ ...current, surface: 'menu', point, collisionPadding }));
      },
    },
  };
}

/** Menus hang on the message too but lie elsewhere on the page, and a text field has a menu of its own. */
const isOurs = ({ currentTarget, target }: MouseEvent): boolean =>
  target instanceof Element && currentTarget.contains(target) && !target.closest('input, textarea');
