'use no memo';

import { mergeStagedActions } from '#src/media/menu/chat-image-menu.ts';
import type { MessageMenuProps } from './hover-bar.tsx';
import { MessageActionSheet } from './message-action-sheet.tsx';
import { MessageContextMenu } from './message-context-menu.tsx';
import { ReactionPickerAtPoint } from './reaction-picker-at-point.tsx';
import { useMessageActions } from './use-message-actions.tsx';
import type { MenuSurface, OpenedMenus } from './use-message-menus.ts';

export interface MessageMenusProps extends MessageMenuProps {
  readonly opened: OpenedMenus;
  readonly onShow: (surface: MenuSurface | undefined) => void;
}

/** Stays mounted after the first opening, so that menus can fade out. */
export function MessageMenus({ message, tools, opened, onShow }: MessageMenusProps) {
  const { surface, point, collisionPadding, staged } = opened;
  const built = useMessageActions(message, tools);
  const actions = mergeStagedActions(staged, built.actions);
  const { canWrite, isEditing, noReactions } = message;
  const reactions = canWrite && !noReactions && !isEditing ? message.reactions : undefined;
  if (tools.isTouch) {
    return (
      <>
        <MessageActionSheet
          open={surface === 'sheet'}
          onOpenChange={(open) => onShow(open ? 'sheet' : undefined)}
          actions={actions}
          reactions={message.reactions}
          canReact={reactions !== undefined}
        />
        {built.dialogs}
      </>
    );
  }
  return (
    <>
      <MessageContextMenu
        menu={{ open: surface === 'menu', point, setOpen: (open) => onShow(open ? 'menu' : undefined) }}
        collisionPadding={collisionPadding}
        actions={actions}
        reactions={reactions}
        onOpenPicker={() => onShow('picker')}
      />
      {surface === 'picker' && point && reactions && (
        <ReactionPickerAtPoint point={point} reactions={reactions} onClose={() => onShow(undefined)} />
      )}
      {built.dialogs}
    </>
  );
}
