import { useState } from 'react';
import { mergeStagedActions, type MenuAction } from '#src/media/menu/chat-image-menu.ts';
import type { PointMenuProps, PointMenuState } from '#src/shell/ui/point-menu.tsx';
import type { MessageMenuProps } from './hover-bar.tsx';
import { MessageActionSheet } from './message-action-sheet.tsx';
import { MessageContextMenu } from './message-context-menu.tsx';
import { ReactionPickerAtPoint } from './reaction-picker-at-point.tsx';
import { useMessageActions } from './use-message-actions.ts';

export interface MessageMenusProps extends MessageMenuProps {
  readonly menu: PointMenuState;
  readonly collisionPadding: PointMenuProps['collisionPadding'];
  readonly isSheetOpen: boolean;
  readonly onSheetOpenChange: (open: boolean) => void;
  /** What the content of the message puts on top. */
  readonly staged: readonly MenuAction[] | undefined;
}

/** The context menu of a mouse and the sheet of a finger. Mounted from their first opening on, so that they can fade. */
export function MessageMenus({ message, tools, menu, collisionPadding, staged, ...sheet }: MessageMenusProps) {
  const [isPicking, setIsPicking] = useState(false);
  const actions = mergeStagedActions(staged, useMessageActions(message, tools));
  const reactions = message.canWrite && !message.isEditing ? message.reactions : undefined;
  if (tools.isTouch) {
    return (
      <MessageActionSheet
        open={sheet.isSheetOpen}
        onOpenChange={sheet.onSheetOpenChange}
        actions={actions}
        reactions={reactions}
      />
    );
  }
  return (
    <>
      <MessageContextMenu
        menu={menu}
        collisionPadding={collisionPadding}
        actions={actions}
        reactions={reactions}
        onOpenPicker={() => setIsPicking(true)}
      />
      {isPicking && menu.point && reactions && (
        <ReactionPickerAtPoint point={menu.point} reactions={reactions} onClose={() => setIsPicking(false)} />
      )}
    </>
  );
}
