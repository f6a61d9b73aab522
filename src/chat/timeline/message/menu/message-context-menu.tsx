'use no memo';

import { useRef } from 'react';
import type { PointMenuProps } from '#src/shell/ui/menus/point-menu-view.tsx';
import { PointMenu } from '#src/shell/ui/menus/point-menu.tsx';
import type { MessageReactions } from '#src/chat/timeline/fold/types.ts';
import type { MessageAction } from '../types.ts';
import { ActionMenuItems } from './action-menu-items.tsx';
import { MenuReactions } from './menu-reactions.tsx';

export interface MessageContextMenuProps {
  readonly menu: PointMenuProps['menu'];
  readonly collisionPadding: PointMenuProps['collisionPadding'];
  readonly actions: readonly MessageAction[];
  /** Undefined if the user may not react. */
  readonly reactions: MessageReactions | undefined;
  /** Called after the menu has closed. */
  readonly onOpenPicker: () => void;
}

export function MessageContextMenu({
  menu,
  collisionPadding,
  actions,
  reactions,
  onOpenPicker,
}: MessageContextMenuProps) {
  const wantsPicker = useRef(false);
  return (
    <PointMenu
      menu={menu}
      className="w-60"
      collisionPadding={collisionPadding}
      onCloseAutoFocus={() => {
        if (wantsPicker.current) onOpenPicker();
        wantsPicker.current = false;
      }}
    >
      {reactions && <MenuReactions reactions={reactions} onOpenPicker={() => void (wantsPicker.current = true)} />}
      <ActionMenuItems actions={actions} />
    </PointMenu>
  );
}
