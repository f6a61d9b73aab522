import { Shield } from 'lucide-react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '#src/shell/ui/dropdown-menu.tsx';
import type { MessageAction } from '../types.ts';

const MODERATION = messageDescriptor({ id: 'moderationMenuSection.moderation', defaultMessage: 'Moderation' });

export interface ActionListProps {
  readonly actions: readonly MessageAction[];
}

/** The content of a message's menus. What can be done against someone stands in a menu of its own. */
export function ActionMenuItems({ actions }: ActionListProps) {
  const { formatMessage } = useAppIntl();
  const ordinary = actions.filter(({ moderation }) => !moderation);
  const moderation = actions.filter((action) => action.moderation);
  return (
    <>
      {ordinary.map((action, index) => (
        <ActionMenuItem key={action.id} action={action} separated={index > 0 && !!action.groupStart} />
      ))}
      {moderation.length > 0 && (
        <>
          {ordinary.length > 0 && <DropdownMenuSeparator />}
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>
              <Shield aria-hidden />
              {formatMessage(MODERATION)}
            </DropdownMenuSubTrigger>
            <DropdownMenuSubContent className="w-56">
              {moderation.map((action) => (
                <ActionMenuItem key={action.id} action={action} />
              ))}
            </DropdownMenuSubContent>
          </DropdownMenuSub>
        </>
      )}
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
