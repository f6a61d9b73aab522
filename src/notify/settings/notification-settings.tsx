import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNativeNotifications } from '../android/use-native-notifications.ts';
import { usePushPrefs } from '../foreground/use-push-prefs.ts';
import { NativeNotificationSection } from './native-section.tsx';
import { SettingsNoteCard } from './note-card.tsx';
import { NotifyAboutSection } from './notify-about-section.tsx';
import { PushNotificationSection } from './push-section.tsx';
import { NotificationSoundSection } from './sound-section.tsx';

const LOG_IN = messageDescriptor({
  id: 'notificationSettings.logIn',
  defaultMessage: 'Log in to enable notifications.',
});

/** How this device notifies, and what about. */
export function NotificationSettings() {
  const { formatMessage } = useAppIntl();
  const isSignedIn = useCurrentUser().user !== undefined;
  const native = useNativeNotifications();
  const { prefs, setPrefs } = usePushPrefs();
  if (!isSignedIn) return <SettingsNoteCard>{formatMessage(LOG_IN)}</SettingsNoteCard>;
  if (native.supported) return <NativeNotificationSection native={native} />;
  return (
    <>
      <PushNotificationSection />
      <NotifyAboutSection prefs={prefs} onSetPrefs={setPrefs} />
      {!isNativePlatform() && <NotificationSoundSection />}
    </>
  );
}
