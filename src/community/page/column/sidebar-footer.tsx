'use no memo';

import { Bell, Mail, SlidersVertical } from 'lucide-react';
import { useContext } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { AccountArea } from '#src/shell/ui/panes/account-area.tsx';
import { OnlyIconsContext } from '#src/shell/ui/panes/only-icons-context.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { usePageParts } from '#src/community/view/panes/page-parts.ts';

const CallBarSlot = lazyPart('page', async () => (await import('#src/chat/timeline/room/stage-slots.tsx')).CallBarSlot);

const MESSAGES = messageDescriptorMap({
  notifications: { id: 'serverRail.notifications', defaultMessage: 'Notifications' },
  messages: { id: 'serverRail.directMessages', defaultMessage: 'Direct messages' },
});

/** The bar of the current call, links to places outside the community, and the account. */
export function SidebarFooter() {
  const { formatMessage } = useAppIntl();
  const { messagesMark, notificationsMark, places, servers } = usePageParts();
  const settings = useContext(SettingsOverlayContext);
  const isOnlyIcons = useContext(OnlyIconsContext);
  const links = [
    {
      isShown: places.notifications,
      to: '/notifications',
      icon: <Bell />,
      label: MESSAGES.notifications,
      mark: notificationsMark,
    },
    { isShown: places.messages, to: '/dm', icon: <Mail />, label: MESSAGES.messages, mark: messagesMark },
  ];
  return (
    <footer className="border-t border-chrome-divider px-2 pt-1.5 pb-[calc(0.5rem+env(safe-area-inset-bottom))]">
      {!isOnlyIcons && (
        <LaterPart>
          <CallBarSlot />
        </LaterPart>
      )}
      <div className="flex gap-1 max-sidebar:hidden sidebar:group-data-collapsed/column:flex-col sidebar:group-data-collapsed/column:items-center">
        {links.map(
          ({ icon, isShown, label, mark, to }) =>
            isShown && (
              <Link key={to} to={to} data-tip={formatMessage(label)} className="icon-btn touch:size-11">
                {icon}
                <span className="sr-only">{formatMessage(label)}</span>
                {mark}
              </Link>
            ),
        )}
        {places.settings && (
          <IconButton
            label={formatMessage(COMMON_MESSAGES.settings)}
            onClick={() => settings.show()}
            className="touch:size-11"
          >
            <SlidersVertical />
          </IconButton>
        )}
        {servers}
      </div>
      <AccountArea />
    </footer>
  );
}
