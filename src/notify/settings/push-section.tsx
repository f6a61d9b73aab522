import { isIosDevice, isNativePlatform } from '#src/core/config/platform.ts';
import { isIosPushAvailable } from '#src/core/native/ios-push.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { isNotificationApiAvailable } from '../foreground/foreground-intent.ts';
import { hasHostPush } from '../push/host-push.ts';
import { useWebPushNotifications } from '../push/use-web-push-notifications.ts';
import type { PushContextValue } from '../types.ts';
import { ForegroundNotificationSection } from './foreground-section.tsx';
import { SettingsNoteCard, WarningRow } from './note-card.tsx';
import { NotificationToggleSection } from './notification-toggle.tsx';

const MESSAGES = messageDescriptorMap({
  enablePush: { id: 'notificationSettings.enablePush', defaultMessage: 'Enable push notifications' },
  notifiedWhenClosed: {
    id: 'notificationSettings.notifiedWhenClosed',
    defaultMessage: 'Get notified even when OSTREL is closed.',
  },
  preparing: {
    id: 'notificationSettings.preparing',
    defaultMessage: 'Preparing secure background notifications…',
  },
  retrySetup: { id: 'notificationSettings.retrySetup', defaultMessage: 'Retry notification setup' },
  iosPushInfo: {
    id: 'notificationSettings.iosPushInfo',
    defaultMessage: "Notifications don't name the sender or quote the message. OSTREL decrypts it when you open it.",
  },
  webPushInfo: {
    id: 'notificationSettings.webPushInfo',
    defaultMessage: 'OSTREL repairs expired browser subscriptions whenever you return.',
  },
  incomplete: {
    id: 'notificationSettings.incomplete',
    defaultMessage:
      'You have more channels and conversations than can notify you while OSTREL is closed. Those that you have read last do.',
  },
  blockedIos: {
    id: 'notificationSettings.blockedIos',
    defaultMessage: 'Notifications are blocked. Allow OSTREL in iPhone Settings → Notifications.',
  },
  blockedBrowser: {
    id: 'notificationSettings.blockedBrowser',
    defaultMessage: 'Notifications are blocked in your browser settings.',
  },
});

const IOS_REASONS = messageDescriptorMap({
  'native-runtime': {
    id: 'notificationSettings.ios.nativeRuntime',
    defaultMessage:
      'This version of the OSTREL app can’t receive background notifications. Update to a newer build to turn them on.',
  },
  gateway: {
    id: 'notificationSettings.ios.gateway',
    defaultMessage:
      'This build of OSTREL has no background push service configured. Your iPhone is not the problem; whoever built or deployed it needs to configure a push gateway.',
  },
  webkit: {
    id: 'notificationSettings.ios.webkit',
    defaultMessage:
      "Background notifications aren't available in the iPhone and iPad web app: iOS makes every push show a notification, so OSTREL would announce each sync. They're available in the Android and desktop apps.",
  },
});

/** Push notifications. Where they are unavailable or off, also notifications while the app is open. */
export function PushNotificationSection() {
  const push = useWebPushNotifications();
  const canNotifyOpen = !isNativePlatform() && isNotificationApiAvailable();
  if (!push.supported) {
    return (
      <>
        {isIosDevice() && <IosPushUnavailable reason={push.unavailableReason} />}
        {(!isIosDevice() || canNotifyOpen) && <ForegroundNotificationSection />}
      </>
    );
  }
  // If the browser blocks notifications, it blocks both kinds, and one message about that is enough.
  const isNotWoken = push.error !== undefined || (push.ready && !push.enabled && push.permission !== 'denied');
  return (
    <>
      {push.error ? <PushTrouble push={push} /> : <PushToggle push={push} />}
      {canNotifyOpen && isNotWoken && <ForegroundNotificationSection besidePush />}
    </>
  );
}

interface PushProps {
  readonly push: PushContextValue;
}

function IosPushUnavailable({ reason }: { readonly reason: PushContextValue['unavailableReason'] }) {
  const { formatMessage } = useAppIntl();
  const known = reason === 'native-runtime' || reason === 'gateway' ? reason : 'webkit';
  return <SettingsNoteCard>{formatMessage(IOS_REASONS[known])}</SettingsNoteCard>;
}

function PushTrouble({ push }: PushProps) {
  const { formatMessage } = useAppIntl();
  return (
    <SettingsSection>
      <WarningRow text={push.error ?? ''}>
        <Button size="small" onClick={() => push.retry()}>
          {formatMessage(MESSAGES.retrySetup)}
        </Button>
      </WarningRow>
    </SettingsSection>
  );
}

function PushToggle({ push }: PushProps) {
  const { formatMessage } = useAppIntl();
  const { busy, enabled, permission, ready } = push;
  const isPreparing = !ready && permission !== 'denied';
  const isExplained = ready && !hasHostPush();
  const explanation = isExplained && formatMessage(isIosPushAvailable() ? MESSAGES.iosPushInfo : MESSAGES.webPushInfo);
  return (
    <NotificationToggleSection
      title={formatMessage(MESSAGES.enablePush)}
      description={formatMessage(isPreparing ? MESSAGES.preparing : MESSAGES.notifiedWhenClosed)}
      info={enabled && push.isIncomplete ? formatMessage(MESSAGES.incomplete) : explanation}
      enabled={enabled}
      busy={busy}
      blockedMessage={
        permission === 'denied' && formatMessage(isIosDevice() ? MESSAGES.blockedIos : MESSAGES.blockedBrowser)
      }
      // Errors are in `push.error`.
      onToggle={(isOn) => void (isOn ? push.enable() : push.disable()).catch(() => {})}
    />
  );
}
