'use no memo';

import { DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { DROPDOWN_PARTS } from '../../panels/moderation/menu-section.tsx';
import { ModerationActionsMenu } from '../../panels/moderation/moderation-menu-section.tsx';
import type { MessageAction } from '../types.ts';

export interface ActionListProps {
  readonly actions: readonly MessageAction[];
}

/** The content of a message's menus. What can be done against someone stands in a menu of its own. */
export function ActionMenuItems({ actions }: ActionListProps) {
  const ordinary = actions.filter(({ moderation }) => !moderation);
  const moderation = actions.filter((action) => action.moderation);
  return (
    <>
      {ordinary.map((action, index) => (
        <ActionMenuItem key={action.id} action={action} separated={index > 0 && !!action.groupStart} />
      ))}
      {ordinary.length > 0 && moderation.length > 0 && <DropdownMenuSeparator />}
      <ModerationActionsMenu parts={DROPDOWN_PARTS} actions={moderation} />
    </>
  );
}

interface ActionMenuItemProps {
  readonly action: MessageAction;
  readonly separated?: boolean;
}

function ActionMenuItem({ action, separated = false }: ActionMenuItemProps) {
  const { label, icon: Icon, destructive, disabled, onSelect } = action;
  return (
    <>
      {separated && <DropdownMenuSeparator />}
      <DropdownMenuItem destructive={destructive} disabled={disabled} onSelect={onSelect}>
        {Icon && <Icon />}
        {label}
      </DropdownMenuItem>
    </>
  );
}
