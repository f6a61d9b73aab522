// Keeps the account's settings the same on all its devices. Read positions have a service of their own, which starts
// earlier.
import { LiveSettings } from './live/live-settings.tsx';
import { NotificationSettingsPresence } from './live/notification-settings-presence.ts';

export const SettingsServices = () => (
  <>
    <LiveSettings />
    <NotificationSettingsPresence />
  </>
);
