import {
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '#src/shell/ui/dropdown-menu.tsx';
import { ModerationActionsMenu } from '../../panels/moderation/moderation-menu-section.tsx';
import type { MenuParts } from '../../panels/moderation/types.ts';
import type { MessageAction } from '../types.ts';

const PARTS: MenuParts = {
  Item: DropdownMenuItem,
  Sub: DropdownMenuSub,
  SubTrigger: DropdownMenuSubTrigger,
  SubContent: DropdownMenuSubContent,
};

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
      <ModerationActionsMenu parts={PARTS} actions={moderation} />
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
