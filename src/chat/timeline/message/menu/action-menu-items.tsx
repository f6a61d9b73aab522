'use no memo';

import { Braces } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { DROPDOWN_PARTS, MenuSection } from '../../panels/moderation/menu-section.tsx';
import { ModerationActionsMenu } from '../../panels/moderation/moderation-menu-section.tsx';
import { useFirstActions } from '../../panels/moderation/use-first-actions.ts';
import type { MessageAction } from '../types.ts';

export const ADVANCED = messageDescriptor({ id: 'chatMessage.advanced', defaultMessage: 'Advanced' });

export interface ActionListProps {
  readonly actions: readonly MessageAction[];
}

/**
 * The items of a message's menus. Rarely needed actions and moderation have submenus of their own. In the first seconds
 * of a page, some actions become available while the menu is open. They come last, and the menu keeps its height, because
 * the others must not move under the pointer.
 */
export function ActionMenuItems({ actions }: ActionListProps) {
  const { formatMessage } = useAppIntl();
  const all = actions.filter(({ advanced, moderation }) => !advanced && !moderation);
  const ordinary = useFirstActions(all);
  const late = all.filter((action) => !ordinary.includes(action));
  const advanced = actions.filter((action) => action.advanced);
  const moderation = actions.filter((action) => action.moderation);
  const [isModerated] = useState(moderation.length > 0);
  return (
    <>
      {ordinary.map((action, index) => (
        <ActionMenuItem key={action.id} action={action} separated={index > 0 && !!action.groupStart} />
      ))}
      {advanced.length > 0 && (
        <MenuSection parts={DROPDOWN_PARTS} icon={Braces} label={formatMessage(ADVANCED)} className="w-56">
          {advanced.map((action) => (
            <ActionMenuItem key={action.id} action={action} />
          ))}
        </MenuSection>
      )}
      {ordinary.length > 0 && isModerated && <DropdownMenuSeparator />}
      {isModerated && <ModerationActionsMenu parts={DROPDOWN_PARTS} actions={moderation} />}
      {late.map((action) => (
        <ActionMenuItem key={action.id} action={action} />
      ))}
      {!isModerated && <ModerationActionsMenu parts={DROPDOWN_PARTS} actions={moderation} />}
      <span ref={keepHeight} />
    </>
  );
}

function keepHeight(mark: HTMLElement | null): void {
  const menu = mark?.closest<HTMLElement>('[role=menu]');
  if (menu) menu.style.maxHeight = `min(${menu.offsetHeight}px, var(--available-height))`;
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
