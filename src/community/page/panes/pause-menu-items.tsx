import { Pause, Play } from 'lucide-react';
import { nowSeconds } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { DROPDOWN_PARTS, MenuSection } from '#src/chat/timeline/panels/moderation/menu-section.tsx';
import { PAUSE_DURATIONS, usePause } from '#src/community/sync/send/use-pause.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  pause: { id: 'tavrinePage.menu.pause', defaultMessage: 'Pause community' },
  resume: { id: 'tavrinePage.menu.resume', defaultMessage: 'Resume community' },
});

/** Menu items for members who manage channels. */
export function PauseMenuItems() {
  const { formatMessage } = useAppIntl();
  const { clearPause, isPaused, setPaused } = usePause(useCommunityPage().community);
  if (isPaused) {
    return (
      <DropdownMenuItem onSelect={() => clearPause.mutate()}>
        <Play aria-hidden />
        {formatMessage(MESSAGES.resume)}
      </DropdownMenuItem>
    );
  }
  return (
    <MenuSection parts={DROPDOWN_PARTS} icon={Pause} label={formatMessage(MESSAGES.pause)} className="w-52">
      {PAUSE_DURATIONS.map(({ message, seconds }) => (
        <DropdownMenuItem
          key={message.id}
          onSelect={() => setPaused.mutate(seconds === undefined ? {} : { untilSecs: nowSeconds() + seconds })}
        >
          {formatMessage(message)}
        </DropdownMenuItem>
      ))}
    </MenuSection>
  );
}
