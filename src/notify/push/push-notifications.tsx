import { useEffect, useState, useSyncExternalStore } from 'react';
import { allAccountRelays, RELAY_SETTINGS } from '#src/core/config/account-relays.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { isPush2Configured } from '#src/core/config/push-service.ts';
import { useSetting, useSettings } from '#src/core/config/use-setting.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { clearIosPushConfig, isIosPushAvailable } from '#src/core/native/ios-push.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsSigningUp } from '#src/shell/routes/signup-in-progress.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';
import { useNotificationConfig } from '../config/use-notification-config.ts';
import {
  isNotificationApiAvailable,
  notificationPermission,
  requestForegroundNotifications,
} from '../foreground/foreground-intent.ts';
import type { PushUnavailableReason } from '../types.ts';
import { hostPushApi } from './host-push.ts';
import { requestNotificationPrompt, setNotificationPromptAction } from './notification-prompt.ts';
import { clearWorkerPolicy } from './policy/worker-vault.ts';
import { hostPushPath } from './session/host-push-path.ts';
import { iosPushPath } from './session/ios-push-path.ts';
import { browserPushObstacle } from './session/push-availability.ts';
import type { PushPath } from './session/push-path.ts';
import { PushSession } from './session/push-session.ts';
import { webPushPath } from './session/web-push-path.ts';
import { retireSubscription } from './silence-device.ts';
import { publishPush } from './use-web-push-notifications.ts';

/** Notifications while the app is closed, using whatever kind of push this device has. */
export function PushNotifications() {
  const self = useCurrentUser().user?.pubkey;
  return (
    self && (
      <StartedConversationsProvider>
        <AccountPush key={self} self={self} />
      </StartedConversationsProvider>
    )
  );
}

function AccountPush({ self }: { readonly self: Pubkey }) {
  const { nostr } = useNostr();
  const [way] = useState(() => chooseWay(self, nostr));
  return typeof way === 'string' ? <NoPush reason={way} self={self} /> : <Push session={way} self={self} />;
}

function chooseWay(self: Pubkey, pool: RelayPool): PushSession | PushUnavailableReason {
  const sessionOn = (path: PushPath) => new PushSession(path, self);
  const host = hostPushApi();
  if (host) return sessionOn(hostPushPath(self, host));
  if (isIosPushAvailable()) return isPush2Configured() ? sessionOn(iosPushPath(self, pool)) : 'gateway';
  return browserPushObstacle() ?? sessionOn(webPushPath(self, pool));
}

function Push({ session, self }: { readonly session: PushSession; readonly self: Pubkey }) {
  const prefs = useSetting('pushPrefs');
  const mutedWords = useSetting('mutedWords');
  const config = useNotificationConfig(prefs);
  const mediaPolicy = useMediaPolicy();
  const profileRelays = allAccountRelays(useSettings(RELAY_SETTINGS), self);
  const { locale } = useAppIntl();
  useEffect(() => session.start(), [session]);
  useEffect(
    () => session.follow({ config, prefs, mutedWords, mediaPolicy, profileRelays, locale }),
    [session, config, prefs, mutedWords, mediaPolicy, profileRelays, locale],
  );

  const state = useSyncExternalStore(session.subscribe, session.getState);
  useEffect(() => {
    const { busy, configError, enabled, error = configError, isIncomplete, permission, ready } = state;
    return publishPush({
      supported: true,
      ready,
      error,
      permission,
      enabled,
      isIncomplete,
      busy: busy || (!ready && !error),
      enable: () => session.enable(),
      disable: () => session.disable(),
      retry: () => session.retry(),
    });
  }, [session, state]);
  useEffect(() => setNotificationPromptAction(() => session.enable(), 'push'), [session]);
  useFirstQuestion(self, state.ready && state.permission === 'default');
  return null;
}

/** The app can still notify while it is open, except on phones, which have their own service. */
function NoPush({ reason, self }: { readonly reason: PushUnavailableReason; readonly self: Pubkey }) {
  const isPhone = isNativePlatform();
  useEffect(() => {
    const nothing = async () => {};
    return publishPush({
      supported: false,
      unavailableReason: reason,
      ready: false,
      permission: 'default',
      enabled: false,
      busy: false,
      enable: nothing,
      disable: nothing,
      retry: () => {},
    });
  }, [reason]);
  useEffect(() => {
    // Removes what an older build may have left. The push service isn't contacted here.
    if (isPhone) {
      void clearIosPushConfig();
      return undefined;
    }
    retireSubscription().catch(() => {});
    void clearWorkerPolicy();
    return setNotificationPromptAction(requestForegroundNotifications, 'foreground');
  }, [isPhone]);
  // If the site has no push service, the user isn't prompted, but can enable notifications for the open app in the
  // settings.
  const mayAsk = !isPhone && reason !== 'gateway';
  useFirstQuestion(self, mayAsk && isNotificationApiAvailable() && notificationPermission() === 'default');
  return null;
}

function useFirstQuestion(self: Pubkey, isOpen: boolean): void {
  const isSigningUp = useIsSigningUp(self);
  useEffect(() => {
    if (isOpen && !isSigningUp) requestNotificationPrompt();
  }, [isOpen, isSigningUp]);
}
