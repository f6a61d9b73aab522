import { AtSign, Bell, BellOff, type LucideIcon } from 'lucide-react';
import type { RoomLevel } from '#src/accounts/lists/use-notification-levels.ts';
import type { NotifLevel } from '#src/core/config/app-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuRadioGroup, DropdownMenuRadioItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { DROPDOWN_PARTS, MenuSection } from './menu-section.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'notifLevelMenu.label', defaultMessage: 'Notifications' },
  all: { id: 'notifLevelMenu.all', defaultMessage: 'All messages' },
  mentions: { id: 'notifLevelMenu.mentions', defaultMessage: 'Only @mentions' },
  nothing: { id: 'notifLevelMenu.nothing', defaultMessage: 'Nothing' },
});
const ICONS: Readonly<Record<RoomLevel, LucideIcon>> = {
  all: Bell,
  mentions: AtSign,
  answers: AtSign,
  nothing: BellOff,
};
const LEVELS = ['all', 'mentions', 'nothing'] as const;

export interface NotifLevelMenuProps {
  readonly level: RoomLevel;
  readonly onChange: (level: NotifLevel) => void;
  readonly label?: string;
}

/** Notification level, as a submenu for conversations. */
export function NotifLevelMenu({ level, onChange, label }: NotifLevelMenuProps) {
  const { formatMessage } = useAppIntl();
  return (
    <MenuSection
      parts={DROPDOWN_PARTS}
      icon={ICONS[level]}
      label={label ?? formatMessage(MESSAGES.label)}
      className="w-48"
    >
      <DropdownMenuRadioGroup value={level} onValueChange={(next) => onChange(next as NotifLevel)}>
        {LEVELS.map((each) => {
          const Icon = ICONS[each];
          return (
            <DropdownMenuRadioItem key={each} value={each}>
              <Icon aria-hidden />
              {formatMessage(MESSAGES[each])}
            </DropdownMenuRadioItem>
          );
        })}
      </DropdownMenuRadioGroup>
    </MenuSection>
  );
}
