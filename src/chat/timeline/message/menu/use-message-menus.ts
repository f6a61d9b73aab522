'use no memo';

import { useState, type MouseEvent } from 'react';
import type { MenuAction } from '#src/media/menu/chat-image-menu.ts';
import { contextCopyActions, keepSelectionOnRightClick } from '#src/media/menu/copy-actions.ts';
import type { MenuPoint } from '#src/shell/ui/menus/point-menu.tsx';
import type { ChatMessageProps } from '../types.ts';
import { composerCollisionPadding, useComposerAnchor } from './composer-anchor.ts';

/** A context menu, the reaction picker that can follow it, or the sheet on touch screens. */
export type MenuSurface = 'menu' | 'picker' | 'sheet';

export interface OpenedMenus {
  readonly surface?: MenuSurface | undefined;
  /** The position at which the menu has opened, and where it fades out. */
  readonly point?: MenuPoint;
  readonly collisionPadding?: ReturnType<typeof composerCollisionPadding>;
  /** Actions that the message's content adds at the top. */
  readonly staged?: readonly MenuAction[] | undefined;
}

/** Manages which menu of a message is open. Nothing is mounted before the first one opens. */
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
    /** Call this if the menus couldn't be loaded. */
    forget: (): void => {
      setOpened(undefined);
      if (opened?.surface === 'sheet' && active) onToggleActive?.(event.id);
    },
    /** For the element around the message. Media inside it may set other actions while the event bubbles. */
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

/**
 * Ignores events from menus, which bubble through React although they are elsewhere in the DOM, and from text fields,
 * which have their own menu.
 */
const isOurs = ({ currentTarget, target }: MouseEvent): boolean =>
  target instanceof Element && currentTarget.contains(target) && !target.closest('input, textarea');
