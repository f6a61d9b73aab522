'use no memo';

import { Ellipsis } from 'lucide-react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { usePickerFocusGuard } from '../reactions/use-picker-focus-guard.ts';
import { ActionMenuItems, type ActionListProps } from './action-menu-items.tsx';

const MORE_ACTIONS = messageDescriptor({ id: 'messageOverflowMenu.moreActions', defaultMessage: 'More actions' });

export function MessageOverflowMenu({ actions }: ActionListProps) {
  const { formatMessage } = useAppIntl();
  const { triggerProps, onCloseAutoFocus } = usePickerFocusGuard();
  if (actions.length === 0) return null;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton label={formatMessage(MORE_ACTIONS)} className="h-7 w-7.5" {...triggerProps}>
          <Ellipsis aria-hidden className="size-4 stroke-3" />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-52" onCloseAutoFocus={onCloseAutoFocus}>
        <ActionMenuItems actions={actions} />
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
