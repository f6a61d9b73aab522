// Keeps the account's settings the same on all its devices. Read positions have a service of their own, which starts
// earlier.
import { useContext, useSyncExternalStore } from 'react';
import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { LiveSettings } from './live/live-settings.tsx';
import { NotificationSettingsPresence } from './live/notification-settings-presence.ts';

/** A page that is being left has the settings of the next account already, and may go on for seconds. */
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
