// Syncs the account's settings with its other devices. Read positions are synced by another service, which starts
// earlier.
import { useContext, useSyncExternalStore } from 'react';
import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { LiveSettings } from './live/live-settings.tsx';
import { NotificationSettingsPresence } from './live/notification-settings-presence.ts';

/**
 * After switching accounts, a page may continue for some seconds and already has the next account's settings, so the
 * services must stop.
 */
export function SettingsServices() {
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const active = useSyncExternalStore(subscribeActivePubkey, getActivePubkey);
  return (
    active === pubkey && (
      <>
        <LiveSettings />
        <NotificationSettingsPresence />
      </>
    )
  );
}
