import { AtSign, Bell, BellOff, type LucideIcon } from 'lucide-react';
import type { NotifLevel } from '#src/core/config/app-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  ContextMenuRadioGroup,
  ContextMenuRadioItem,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
} from '#src/shell/ui/context-menu.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'notifLevelMenu.label', defaultMessage: 'Notifications' },
  all: { id: 'notifLevelMenu.all', defaultMessage: 'All messages' },
  mentions: { id: 'notifLevelMenu.mentions', defaultMessage: 'Only @mentions' },
  nothing: { id: 'notifLevelMenu.nothing', defaultMessage: 'Nothing' },
});
const ICONS: Readonly<Record<NotifLevel, LucideIcon>> = { all: Bell, mentions: AtSign, nothing: BellOff };
const LEVELS = ['all', 'mentions', 'nothing'] as const;

export interface NotifLevelMenuProps {
  readonly level: NotifLevel;
  readonly onChange: (level: NotifLevel) => void;
  readonly label?: string;
}

/** For the context menu of a place that can notify. */
export function NotifLevelMenu({ level, onChange, label }: NotifLevelMenuProps) {
  const { formatMessage } = useAppIntl();
  const Current = ICONS[level];
  return (
    <ContextMenuSub>
      <ContextMenuSubTrigger>
        <Current aria-hidden />
        {label ?? formatMessage(MESSAGES.label)}
      </ContextMenuSubTrigger>
      <ContextMenuSubContent className="w-48">
        <ContextMenuRadioGroup value={level} onValueChange={(next) => onChange(next as NotifLevel)}>
          {LEVELS.map((each) => {
            const Icon = ICONS[each];
            return (
              <ContextMenuRadioItem key={each} value={each}>
                <Icon aria-hidden />
                {formatMessage(MESSAGES[each])}
              </ContextMenuRadioItem>
            );
          })}
        </ContextMenuRadioGroup>
      </ContextMenuSubContent>
    </ContextMenuSub>
  );
}
