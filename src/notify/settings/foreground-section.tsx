import { isPush2Configured } from '#src/core/config/push-service.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useForegroundNotifications } from '../foreground/use-foreground-notifications.ts';
import { SettingsNoteCard } from './note-card.tsx';
import { NotificationToggleSection } from './notification-toggle.tsx';

const TITLE = {
  id: 'notificationSettings.foreground',
  defaultMessage: 'Notifications while OSTREL is open',
};

const IN_BROWSER = messageDescriptorMap({
  description: {
    id: 'notificationSettings.foregroundBrowser',
    defaultMessage: "This browser can't notify you while OSTREL is closed.",
  },
  info: {
    id: 'notificationSettings.foregroundBrowserInfo',
    defaultMessage:
      "This browser doesn't support background push, so you'll get a system notification for new messages only while OSTREL is open and you're not looking at the conversation. For notifications when OSTREL is closed, use a browser that supports Web Push (Chrome, Firefox, or Brave with Google push services enabled), or the Android app.",
  },
  blocked: {
    id: 'notificationSettings.blockedBrowser',
    defaultMessage: 'Notifications are blocked in your browser settings.',
  },
  ask: {
    id: 'notificationSettings.askBrowser',
    defaultMessage: "Your browser hasn't allowed notifications yet. Turn this on to ask.",
  },
  unsupported: {
    id: 'notificationSettings.browserUnsupported',
    defaultMessage: "This browser doesn't support notifications. Use Chrome, Firefox, or the Android app.",
  },
});

const ON_DESKTOP = messageDescriptorMap({
  description: {
    id: 'notificationSettings.foregroundDesktop',
    defaultMessage: 'Including when minimized to the tray.',
  },
  info: {
    id: 'notificationSettings.foregroundDesktopInfo',
    defaultMessage:
      "OSTREL shows a system notification for new messages while it's running, including when it's minimized to the tray.",
  },
  blocked: {
    id: 'notificationSettings.blockedDesktop',
    defaultMessage: 'Notifications are blocked. Allow OSTREL in your system notification settings.',
  },
  ask: {
    id: 'notificationSettings.askDesktop',
    defaultMessage: "OSTREL isn't allowed to notify yet. Turn this on to ask.",
  },
  unsupported: {
    id: 'notificationSettings.desktopUnsupported',
    defaultMessage: "This version of OSTREL can't show notifications.",
  },
});

const BESIDE_PUSH = {
  id: 'notificationSettings.foregroundOnly',
  defaultMessage: 'For new messages, when you are not looking at the conversation.',
};

interface ForegroundNotificationProps {
  /** Whether the device supports push as well, but it isn't active. */
  readonly besidePush?: boolean;
}

/** Notifications while the app is open, for devices without push. */
export function ForegroundNotificationSection({ besidePush = false }: ForegroundNotificationProps) {
  const { formatMessage } = useAppIntl();
  const { apiAvailable, enabled, permission, setEnabled } = useForegroundNotifications();
  const messages = isDesktopShell() ? ON_DESKTOP : IN_BROWSER;
  // The explanation blames the browser for missing push, which is wrong if the site has no push service.
  const isExplained = !besidePush && (isDesktopShell() || isPush2Configured());
  if (!apiAvailable) return <SettingsNoteCard>{formatMessage(messages.unsupported)}</SettingsNoteCard>;
  return (
    <NotificationToggleSection
      isSecond={besidePush}
      title={formatMessage(TITLE)}
      description={formatMessage(isExplained ? messages.description : BESIDE_PUSH)}
      info={isExplained && formatMessage(messages.info)}
      enabled={enabled}
      busy={false}
      blockedMessage={permission === 'denied' && formatMessage(messages.blocked)}
      hint={permission === 'default' && formatMessage(messages.ask)}
      onToggle={(isOn) => void setEnabled(isOn)}
    />
  );
}
